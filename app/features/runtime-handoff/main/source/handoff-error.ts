/** An error with a message for the user about why a chat's code can't be moved. */
class GitHubHandoffError extends Error {
  override readonly name = 'GitHubHandoffError';
}

export function throwHandoffError(message: string, cause?: unknown): never {
  throw new GitHubHandoffError(message, { cause });
}

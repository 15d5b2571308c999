/** What keeps a chat's code from moving, as a sentence for its user. */
class GitHubHandoffError extends Error {
  override readonly name = 'GitHubHandoffError';
}

export function refuse(message: string, cause?: unknown): never {
  throw new GitHubHandoffError(message, { cause });
}

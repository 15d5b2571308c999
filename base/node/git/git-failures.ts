/** The error for a git command that was stopped before its end, for example after a timeout. Its result is unknown. */
export class GitUnanswered extends Error {
  override readonly name = 'GitUnanswered';
}

/**
 * Creates an error handler that returns `value` if git has failed, for example because a setting doesn't exist. It
 * rethrows `GitUnanswered` errors, because the result of a command that was stopped is unknown.
 */
export const returnOnGitError =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    if (error instanceof GitUnanswered) throw error;
    return value;
  };

/** Returns whether a git command succeeds. Use this for commands that answer a question by their exit code. */
export const hasGitCommandSucceeded = (command: Promise<unknown>): Promise<boolean> =>
  command.then(() => true, returnOnGitError(false));

/**
 * Recognizes some failures by the wording of git's English messages and replaces them with clearer
 * sentences; any other text is returned without a leading “fatal:”.
 */
const TAKEN_BRANCH =
  /fatal:\s*'(?<branch>[^']+)'\s+is already used by worktree at\s+'(?<path>[^']+)'/i;
const WOULD_OVERWRITE =
  /would be overwritten by checkout|please commit your changes or stash them/i;
const BAD_NAME = /invalid reference|check-ref-format|not a valid (?:branch|ref|object) name/i;

/** Turns an error message from git into a sentence for the user. */
export function rewordGitError(message: string, fallback: string): string {
  const text = message.trim();
  if (!text) return fallback;
  const worktree = TAKEN_BRANCH.exec(text)?.groups;
  if (worktree) {
    return `${fallback}: branch '${worktree.branch}' is already used by worktree at '${worktree.path}'.`;
  }
  const textWithoutPrefix = text.replace(/^fatal:\s*/i, '');
  // Reached only if branch and path couldn't be extracted above, so git's own words follow the
  // fallback.
  if (/already used by worktree/i.test(text)) return `${fallback}: ${textWithoutPrefix}`;
  if (WOULD_OVERWRITE.test(text)) {
    return 'Git cannot switch branches because local changes would be overwritten. Commit or stash them, then try again.';
  }
  // Tests the whole text, because the patterns may match anywhere in a longer message.
  if (BAD_NAME.test(text)) {
    return 'That branch name is not valid. Use a normal Git branch name and try again.';
  }
  return textWithoutPrefix;
}

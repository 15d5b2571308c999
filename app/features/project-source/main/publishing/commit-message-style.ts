import { returnOnGitError, runGit } from '../../../../../base/node/git';

const LAST_COMMITS = 10;
const HAS_TYPE = /^[a-z]+(?:\([^)]+\))?!?: \S/;

/**
 * Adds “chore:” to a standard commit message if most of the project's recent commits begin with a type, such as “fix:”.
 * A hook may refuse other messages.
 */
export async function adaptToCommitMessageStyle(root: string, message: string): Promise<string> {
  const log = ['log', '--no-merges', '--format=%s', `--max-count=${LAST_COMMITS}`];
  const output = await runGit(log, root).catch(returnOnGitError(''));
  const subjects = output.split('\n').filter(Boolean);
  const typedCount = subjects.filter((subject) => HAS_TYPE.test(subject)).length;
  const usesTypes = typedCount > 0 && typedCount >= subjects.length / 2;
  if (!usesTypes) return message;
  return `chore: ${message.charAt(0).toLowerCase()}${message.slice(1)}`;
}

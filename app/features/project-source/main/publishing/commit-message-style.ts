import { returnOnGitError, runGit } from '../../../../../base/node/git';

const LAST_COMMITS = 10;
const HAS_TYPE = /^[a-z]+(?:\([^)]+\))?!?: \S/;

/**
 * Adds “chore:” to a standard commit message if most of the project's recent commits begin with a type, because a hook
 * may refuse other messages.
 */
export async function matchCommitMessageStyle(root: string, message: string): Promise<string> {
  const log = ['log', '--no-merges', '--format=%s', `--max-count=${LAST_COMMITS}`];
  const subjects = (await runGit(log, root).catch(returnOnGitError('')))
    .split('\n')
    .filter(Boolean);
  const typed = subjects.filter((subject) => HAS_TYPE.test(subject));
  const hasMostlyTyped = typed.length > 0 && typed.length >= subjects.length / 2;
  if (!hasMostlyTyped) return message;
  return `chore: ${message.charAt(0).toLowerCase()}${message.slice(1)}`;
}

import { returnOnGitError, runGit } from '../../../../../base/node/git';

const LAST_COMMITS = 10;
const HAS_TYPE = /^[a-z]+(?:\([^)]+\))?!?: \S/;

/**
 * What a commit is called without a model, or when nobody asked for one. Where the project's commits begin
 * with their type, a hook may refuse any other.
 */
export async function plainMessage(root: string, message: string): Promise<string> {
  const log = ['log', '--no-merges', '--format=%s', `--max-count=${LAST_COMMITS}`];
  const subjects = (await runGit(log, root).catch(returnOnGitError('')))
    .split('\n')
    .filter(Boolean);
  const typed = subjects.filter((subject) => HAS_TYPE.test(subject));
  const isUsual = typed.length > 0 && typed.length >= subjects.length / 2;
  if (!isUsual) return message;
  return `chore: ${message.charAt(0).toLowerCase()}${message.slice(1)}`;
}

import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../../base/node/git';

export interface LoggedCommit {
  id: string;
  parents: readonly string[];
  /** The author's time and email. Git keeps them when a commit is amended, rebased or cherry-picked. */
  author: string;
  /** When the commit was created, in seconds. */
  time: number;
  subject: string;
}

/** The maximum number of commits that are listed. */
export const MAX_LOGGED_COMMITS = 5000;

/** Lists the commits in a range, beginning with the newest. Skips revisions that don't exist. */
export async function readCommitLog(
  checkout: string,
  range: readonly string[],
): Promise<LoggedCommit[]> {
  const format = '--format=%H%x09%P%x09%at %ae%x09%ct%x09%s';
  const limit = `--max-count=${MAX_LOGGED_COMMITS}`;
  const list = ['log', '--date-order', '--ignore-missing', limit, format, ...range, '--'];
  const log = await runGit(list, checkout, { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES });
  return log.split('\n').flatMap((line) => {
    if (!line) return [];
    const [id = '', parentIds = '', author = '', time, ...subject] = line.split('\t');
    const parents = parentIds.split(' ');
    return { id, parents, author, time: Number(time), subject: subject.join('\t') };
  });
}

/** Returns those of the `commits` that `tips` contain. `commits` must list parents after their children. */
export function getHistory(
  tips: readonly string[],
  commits: readonly LoggedCommit[],
): LoggedCommit[] {
  const reachable = new Set(tips);
  return commits.filter(({ id, parents }) => {
    if (!reachable.has(id)) return false;
    for (const parent of parents) reachable.add(parent);
    return true;
  });
}

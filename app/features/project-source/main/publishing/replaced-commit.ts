import { isAgreed, runGit } from '../../../../../base/node/git';

/** How git names a step that made a commit here; others only go to one that was there already. */
const HAS_MADE =
  /^(?:commit|revert|cherry-pick|am|[^:]*\((?:pick|reword|edit|squash|fixup|continue)\))(?:: (?!fast-forward$)| \()/;

/**
 * The commit that a remote has of a checked-out branch, once an amend or a rebase has put another in its
 * place here. None if that would take away what others have pushed, even when it was pulled here before.
 */
export async function findReplacedCommit(
  root: string,
  branch: string,
  sent: string,
): Promise<string | undefined> {
  if (!sent || (await isAgreed(runGit(['merge-base', '--is-ancestor', sent, 'HEAD'], root))))
    return;
  const read = async (...args: string[]) => (await runGit(args, root)).split('\n').filter(Boolean);
  const stepsOf = (ref: string) => read('log', '--walk-reflogs', '--format=%H %gs', ref, '--');
  try {
    const own = await stepsOf(`refs/heads/${branch}`);
    if (!own.some((step) => step.startsWith(sent))) return;
    const made = new Set<string>();
    for (const step of [...own, ...(await stepsOf('HEAD'))]) {
      const [commit = '', deed = ''] = step.split(/ (.*)/);
      if (HAS_MADE.test(deed)) made.add(commit);
    }
    // What is here under another name, or on another branch there, stays.
    const kept = ['--no-merges', '--cherry-pick', '--right-only', `HEAD...${sent}`];
    const elsewhere = [`--exclude=*/${branch}`, '--not', '--remotes'];
    const lost = await read('rev-list', ...kept, ...elsewhere);
    return lost.every((commit) => made.has(commit)) ? sent : undefined;
  } catch {
    return;
  }
}

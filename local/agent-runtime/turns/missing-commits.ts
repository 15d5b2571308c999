import { runGit } from '../../../base/node/git';
import { getGitPath } from '../tools/runtime-git-path';
import type { CheckoutState } from './checkout-state';

/** The user waits for his answer meanwhile. */
const PATIENCE_MS = 3000;

const FIELDS = '%(refname:short) %(objectname:short) %(tree)';

/** What has come to the branch into which a chat's work goes, and is missing in the chat's worktree. */
export async function describeMissingCommits(folder: string, branch: string): Promise<CheckoutState> {
  const git = (...args: string[]) =>
    runGit(args, folder, { gitPath: getGitPath(), timeoutMs: PATIENCE_MS });
  const places = [`refs/heads/${branch}`, `refs/remotes/origin/${branch}`];
  try {
    const [refs, ownTree] = await Promise.all([
      git('for-each-ref', `--format=${FIELDS}`, ...places),
      git('rev-parse', 'HEAD^{tree}'),
    ]);
    const countIn = async (line: string) => {
      const [name = '', commit = '', tree] = line.split(' ');
      // The chat's own work came there as another commit.
      if (tree === ownTree) return { name, commit, count: 0 };
      const newer = await git('rev-list', '--count', '--no-merges', `HEAD..${commit}`);
      return { name, commit, count: Number(newer) };
    };
    const found = await Promise.all(refs.split('\n').filter(Boolean).map(countIn));
    const [most] = found.sort((one, other) => other.count - one.count);
    if (!most?.count) return {};
    const { name, commit, count } = most;
    const commits = count === 1 ? '1 newer commit, which is' : `${count} newer commits, which are`;
    return {
      'Newer work': `${name} has ${commits} missing here, up to ${commit}. If the task needs that, or a file that is not here, run git merge ${name} first: open work stays`,
    };
  } catch {
    // The turn does without.
    return {};
  }
}

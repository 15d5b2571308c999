import { runGit } from '../../../base/node/git';
import { runtimeGitPath } from '../tools/runtime-git-path';
import type { CheckoutState } from './checkout-state';

/** The user waits for his answer meanwhile. */
const PATIENCE_MS = 3000;

/** What has come to the branch into which a chat's work goes, and is missing in the chat's worktree. */
export async function findNewerWork(folder: string, branch: string): Promise<CheckoutState> {
  const git = (...args: string[]) =>
    runGit(args, folder, { gitPath: runtimeGitPath(), timeoutMs: PATIENCE_MS });
  const places = [`refs/heads/${branch}`, `refs/remotes/origin/${branch}`];
  // What the chat has itself given there is no news, though it may be another commit.
  const newer = ['rev-list', '--count', '--no-merges', '--cherry-pick', '--right-only'];
  const countIn = async (line: string) => {
    const [name = '', commit = ''] = line.split(' ');
    return { name, commit, count: Number(await git(...newer, `HEAD...${commit}`)) };
  };
  try {
    const refs = await git(
      'for-each-ref',
      '--format=%(refname:short) %(objectname:short)',
      ...places,
    );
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

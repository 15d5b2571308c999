import { GIT_HOOK_TIMEOUT_MS, ifNothing, NOBODY, runGit } from '../../../../../../base/node/git';
import { type IpcFailure, refuse } from '../../../../../shared/ipc-failure';
import { findMissingIdentity, type GitCommitOptions } from '../../publishing/commit';
import { nameCommits } from '../../publishing/name-commits';
import { findOwnCommits } from './own-commits';

/** How a chat goes on without the commits of its user up to this one, on his branch as it is now. */
const rebaseArgs = (branch: string, last: string) => [
  'rebase',
  '--onto',
  branch,
  last.slice(0, 10),
  '--autostash',
];
export const rebaseWithout = (branch: string, last: string): string =>
  ['git', ...rebaseArgs(branch, last)].join(' ');

/** Fails where that conflicts with the chat's work, which is then as it was. */
async function rebase(
  worktree: string,
  branch: string,
  last: string,
  identity: readonly string[],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const readStash = () =>
    git('rev-parse', '--verify', '--quiet', 'refs/stash').catch(ifNothing(''));
  const [before, stash] = [await git('rev-parse', 'HEAD'), await readStash()];
  try {
    await git(...identity, ...rebaseArgs(branch, last));
  } catch (error) {
    await git('rebase', '--abort').catch(() => {});
    throw error;
  }
  // Git keeps there what lay open, and no longer fits.
  if ((await readStash()) === stash) return;
  await git('reset', '--hard', '--quiet', before);
  await git('stash', 'pop', '--index', '--quiet');
  throw new Error('What lies open in this chat conflicts with it.');
}

/**
 * Lets a chat go on without what its user has taken back. Answers what its agent is to do where that conflicts with its
 * work. The caller holds the checkout's lock, and no agent works there.
 */
export async function leaveTakenBack(
  worktree: string,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<IpcFailure | null> {
  const ofPush = await findOwnCommits(worktree, true);
  const found = ofPush.lastTakenBack ? ofPush : await findOwnCommits(worktree);
  const { branch, commits, lastTakenBack } = found;
  if (!lastTakenBack) return null;
  const identity = (await findMissingIdentity(worktree, { resolveIdentity })) ?? NOBODY;
  try {
    await rebase(worktree, branch, lastTakenBack, identity);
    return null;
  } catch (error) {
    console.warn(`The chat in ${worktree} could not go on without what was taken back:`, error);
    const named = nameCommits(commits.filter(({ isTakenBack }) => isTakenBack));
    const command = rebaseWithout(branch, lastTakenBack);
    return refuse(
      `This chat still has what I have taken back on ${branch}: ${named}. Go on without that: run ${command}, and resolve the conflicts.`,
      'TAKEN_BACK_CONFLICTS',
    );
  }
}

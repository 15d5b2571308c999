import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  CREATES_COMMIT,
  hasGitCommandSucceeded,
  isChatWorktree,
  readCurrentBranch,
  runGit,
} from '../../../../../base/node/git';
import { readChatStartCommit } from '../workspace/own-work/chat-records';
import { PublishPreparationError } from './github-publish-state';
import { HAS_NEWER_COMMITS } from './push-failure';
import { readRemoteHead } from './remote-head';

/**
 * Returns the commits that were created on this computer. Each line of the reflog consists of a commit and an action.
 */
function findCreatedCommits(reflog: readonly string[]): Set<string> {
  const createdCommits = new Set<string>();
  for (const entry of reflog) {
    const [commit = '', action = ''] = entry.split(/ (.*)/);
    if (CREATES_COMMIT.test(action)) createdCommits.add(commit);
  }
  return createdCommits;
}

/**
 * Returns the branch's commit on the remote if the user has amended or rebased it, so that a push may replace it.
 * Returns undefined if that would remove commits of other people from the remote.
 */
export async function getRemoteCommitIfSafeToOverwrite(
  root: string,
  branch: string,
  remoteCommit: string,
): Promise<string | undefined> {
  if (!remoteCommit) return;
  const ref = `refs/heads/${branch}`;
  const isAncestor = runGit(['merge-base', '--is-ancestor', remoteCommit, ref], root);
  const hasRemoteCommit = await hasGitCommandSucceeded(isAncestor);
  if (hasRemoteCommit) return;

  const list = async (...args: string[]) => (await runGit(args, root)).split('\n').filter(Boolean);
  const readReflog = (name: string) => list('log', '--walk-reflogs', '--format=%H %gs', name, '--');
  try {
    const branchLog = await readReflog(ref);
    const wasOnBranch = branchLog.some((entry) => entry.startsWith(remoteCommit));
    if (!wasOnBranch) return;
    const currentBranch = await readCurrentBranch(root);
    // A rebase records its new commits only in the reflog of HEAD. Read this worktree's HEAD if the branch is checked
    // out here, otherwise the main worktree's.
    const headLog = await readReflog(currentBranch?.ref === ref ? 'HEAD' : 'main-worktree/HEAD');
    const createdCommits = findCreatedCommits([...branchLog, ...headLog]);

    // Lists the commits that the push would remove from the remote. Leaves out commits whose changes are on this branch
    // under other IDs, and commits that another remote branch contains.
    const removed = ['--no-merges', '--cherry-pick', '--right-only', `${ref}...${remoteCommit}`];
    const onOtherBranches = [`--exclude=*/${branch}`, '--not', '--remotes'];
    const startCommit = isChatWorktree(root) ? await readChatStartCommit(root) : '';
    const beforeChat = startCommit ? [startCommit] : [];
    const lostCommits = await list('rev-list', ...removed, ...onOtherBranches, ...beforeChat);
    const areAllOwn = lostCommits.every((commit) => createdCommits.has(commit));
    return areAllOwn ? remoteCommit : undefined;
  } catch {
    return;
  }
}

/**
 * Explains how to push a branch that was amended or rebased. The remote still has the former commits, and pulling would
 * bring them back. Returns null if the remote also has commits of other people.
 */
export async function getRewrittenBranchMessage(
  root: string,
  branch: string,
  remote: string,
  remoteCommit: string,
): Promise<string | null> {
  const replacedCommit = await getRemoteCommitIfSafeToOverwrite(root, branch, remoteCommit);
  if (!replacedCommit) return null;
  const command = `git push --force-with-lease=${branch}:${replacedCommit.slice(0, 10)} ${remote} ${branch}`;
  return `${branch} was amended or rebased after it was pushed, but ${remote} still has the old commits. To replace them, run ${command} in your project folder.`;
}

/**
 * Returns an error handler for a refused push. If the branch was amended or rebased, the new error explains what to do.
 * Otherwise, the original error stays.
 */
export const createRefusedPushErrorHandler =
  (
    root: string,
    branch: string,
    { remote = 'origin', env }: { remote?: string; env?: NodeJS.ProcessEnv } = {},
  ) =>
  async (refusal: unknown): Promise<never> => {
    if (!HAS_NEWER_COMMITS.test(getErrorMessage(refusal))) throw refusal;
    const git = (args: readonly string[]) => runGit(args, root, { env });
    const remoteCommit = await readRemoteHead(git, remote, branch).catch(() => '');
    const explanation = await getRewrittenBranchMessage(root, branch, remote, remoteCommit);
    throw explanation ? new PublishPreparationError('BRANCH_REWRITTEN', explanation) : refusal;
  };

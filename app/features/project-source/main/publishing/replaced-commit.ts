import { messageOf } from '../../../../../base/common/message-of';
import {
  hasGitCommandSucceeded,
  isChatWorktree,
  readCurrentBranch,
  runGit,
} from '../../../../../base/node/git';
import { readChatStartCommit } from '../workspace/own-work/chat-records';
import { PublishPreparationError } from './github-publish-state';
import { HAS_NEWER_COMMITS } from './push-failure';
import { readRemoteHead } from './remote-head';

/** Matches reflog entries of commands that have created a commit. Other commands only move to an existing one. */
export const HAS_MADE =
  /^(?:commit|revert|cherry-pick|am|[^:]*\((?:pick|reword|edit|squash|fixup|continue)\))(?:: (?!fast-forward$)| \()/;

/**
 * Returns the branch's commit on the remote if the user has amended or rebased it, so that a push may replace it.
 * Returns undefined if that would remove commits of other people from the remote.
 */
export async function findReplacedCommit(
  root: string,
  branch: string,
  remoteCommit: string,
): Promise<string | undefined> {
  const ref = `refs/heads/${branch}`;
  if (
    !remoteCommit ||
    (await hasGitCommandSucceeded(runGit(['merge-base', '--is-ancestor', remoteCommit, ref], root)))
  )
    return;
  const read = async (...args: string[]) => (await runGit(args, root)).split('\n').filter(Boolean);
  const readReflog = (ref: string) => read('log', '--walk-reflogs', '--format=%H %gs', ref, '--');
  try {
    const own = await readReflog(ref);
    if (!own.some((step) => step.startsWith(remoteCommit))) return;
    const made = new Set<string>();
    // If the branch is checked out in the user's project folder instead, the reflog is there.
    const isHere = (await readCurrentBranch(root))?.ref === ref;
    for (const step of [...own, ...(await readReflog(isHere ? 'HEAD' : 'main-worktree/HEAD'))]) {
      const [commit = '', action = ''] = step.split(/ (.*)/);
      if (HAS_MADE.test(action)) made.add(commit);
    }
    // Leaves out commits that wouldn't be lost, because this branch has an equivalent or another remote branch has
    // them.
    const kept = ['--no-merges', '--cherry-pick', '--right-only', `${ref}...${remoteCommit}`];
    // Also leaves out commits that the user already had when the chat began, because he may have amended them since.
    const begun = isChatWorktree(root) ? await readChatStartCommit(root) : '';
    const elsewhere = [`--exclude=*/${branch}`, '--not', '--remotes', ...(begun ? [begun] : [])];
    const lost = await read('rev-list', ...kept, ...elsewhere);
    return lost.every((commit) => made.has(commit)) ? remoteCommit : undefined;
  } catch {
    return;
  }
}

/**
 * Explains how to push a branch that was amended or rebased. The remote still has the former commits, and pulling would
 * bring them back. Returns null if the remote also has commits of other people.
 */
export async function explainRewrite(
  root: string,
  branch: string,
  remote: string,
  remoteCommit: string,
): Promise<string | null> {
  const replaced = await findReplacedCommit(root, branch, remoteCommit);
  if (!replaced) return null;
  const command = `git push --force-with-lease=${branch}:${replaced.slice(0, 10)} ${remote} ${branch}`;
  return `${branch} was amended or rebased since it was pushed, and ${remote} still has its former commits. To replace them there, run ${command} in your project folder.`;
}

/**
 * Returns an error handler for a refused push. If the branch was amended or rebased, the new error explains what to do.
 * Otherwise, the original error stays.
 */
export const explainRefusedPush =
  (
    root: string,
    branch: string,
    { remote = 'origin', env }: { remote?: string; env?: NodeJS.ProcessEnv } = {},
  ) =>
  async (refusal: unknown): Promise<never> => {
    if (!HAS_NEWER_COMMITS.test(messageOf(refusal))) throw refusal;
    const git = (args: readonly string[]) => runGit(args, root, { env });
    const sent = await readRemoteHead(git, remote, branch).catch(() => '');
    const explanation = await explainRewrite(root, branch, remote, sent);
    throw explanation ? new PublishPreparationError('BRANCH_REWRITTEN', explanation) : refusal;
  };

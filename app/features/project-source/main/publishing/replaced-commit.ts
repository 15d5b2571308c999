import { messageOf } from '../../../../../base/common/message-of';
import {
  isChatWorktree,
  isConfirmedByGit,
  readCurrentBranch,
  runGit,
} from '../../../../../base/node/git';
import { readChatStartCommit } from '../workspace/own-work/chat-records';
import { PublishPreparationError } from './github-publish-state';
import { HAS_NEWER_COMMITS } from './push-failure';
import { readRemoteHead } from './remote-head';

/** Matches the reflog entries of steps that created a commit. Other steps only move to an existing one. */
export const HAS_MADE =
  /^(?:commit|revert|cherry-pick|am|[^:]*\((?:pick|reword|edit|squash|fixup|continue)\))(?:: (?!fast-forward$)| \()/;

/**
 * Returns a branch's commit on the remote if it was replaced here by an amend or a rebase. Returns undefined if a push
 * would remove commits that others have made, even if they were pulled here before.
 */
export async function findReplacedCommit(
  root: string,
  branch: string,
  sent: string,
): Promise<string | undefined> {
  const ref = `refs/heads/${branch}`;
  if (!sent || (await isConfirmedByGit(runGit(['merge-base', '--is-ancestor', sent, ref], root))))
    return;
  const read = async (...args: string[]) => (await runGit(args, root)).split('\n').filter(Boolean);
  const readReflog = (ref: string) => read('log', '--walk-reflogs', '--format=%H %gs', ref, '--');
  try {
    const own = await readReflog(ref);
    if (!own.some((step) => step.startsWith(sent))) return;
    const made = new Set<string>();
    // The branch may be checked out in the user's project folder, and not in this worktree.
    const isHere = (await readCurrentBranch(root))?.ref === ref;
    for (const step of [...own, ...(await readReflog(isHere ? 'HEAD' : 'main-worktree/HEAD'))]) {
      const [commit = '', action = ''] = step.split(/ (.*)/);
      if (HAS_MADE.test(action)) made.add(commit);
    }
    // Leaves out commits that have an equivalent here, or that are on another remote branch, because they wouldn't be
    // lost.
    const kept = ['--no-merges', '--cherry-pick', '--right-only', `${ref}...${sent}`];
    // Also leaves out the commits that the user had when the chat began. He may have amended them since.
    const begun = isChatWorktree(root) ? await readChatStartCommit(root) : '';
    const elsewhere = [`--exclude=*/${branch}`, '--not', '--remotes', ...(begun ? [begun] : [])];
    const lost = await read('rev-list', ...kept, ...elsewhere);
    return lost.every((commit) => made.has(commit)) ? sent : undefined;
  } catch {
    return;
  }
}

/**
 * Explains how to push a branch that was amended or rebased while the remote still has the former commits. Pulling them
 * would bring them back. Returns null if the remote also has commits by others.
 */
export async function explainRewrite(
  root: string,
  branch: string,
  remote: string,
  sent: string,
): Promise<string | null> {
  const replaced = await findReplacedCommit(root, branch, sent);
  if (!replaced) return null;
  const command = `git push --force-with-lease=${branch}:${replaced.slice(0, 10)} ${remote} ${branch}`;
  return `${branch} was amended or rebased since it was pushed, and ${remote} still has its former commits. To replace them there, run ${command} in your project folder.`;
}

/**
 * Returns an error handler for a refused push. If the branch was amended or rebased, it throws an error that explains
 * what to do, otherwise the original one.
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

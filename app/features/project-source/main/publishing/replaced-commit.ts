import { messageOf } from '../../../../../base/common/message-of';
import {
  isChatWorktree,
  isConfirmedByGit,
  readCurrentBranch,
  runGit,
} from '../../../../../base/node/git';
import { readFirstCommit } from '../workspace/own-work/chat-notes';
import { PublishPreparationError } from './github-publish-state';
import { HAS_NEWER_COMMITS } from './push-failure';
import { readRemoteHead } from './remote-head';

/** How git names a step that made a commit here; others only go to one that was there already. */
export const HAS_MADE =
  /^(?:commit|revert|cherry-pick|am|[^:]*\((?:pick|reword|edit|squash|fixup|continue)\))(?:: (?!fast-forward$)| \()/;

/**
 * The commit that a remote has of a branch, once an amend or a rebase has put another in its place here.
 * None if that would take away what others have pushed, even when it was pulled here before.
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
  const stepsOf = (ref: string) => read('log', '--walk-reflogs', '--format=%H %gs', ref, '--');
  try {
    const own = await stepsOf(ref);
    if (!own.some((step) => step.startsWith(sent))) return;
    const made = new Set<string>();
    // A chat may ask about the branch that its user has in his own folder.
    const isHere = (await readCurrentBranch(root))?.ref === ref;
    for (const step of [...own, ...(await stepsOf(isHere ? 'HEAD' : 'main-worktree/HEAD'))]) {
      const [commit = '', deed = ''] = step.split(/ (.*)/);
      if (HAS_MADE.test(deed)) made.add(commit);
    }
    // What is here under another name, or on another branch there, stays.
    const kept = ['--no-merges', '--cherry-pick', '--right-only', `${ref}...${sent}`];
    // So does what its user had when the chat began; he may have amended that since.
    const begun = isChatWorktree(root) ? await readFirstCommit(root) : '';
    const elsewhere = [`--exclude=*/${branch}`, '--not', '--remotes', ...(begun ? [begun] : [])];
    const lost = await read('rev-list', ...kept, ...elsewhere);
    return lost.every((commit) => made.has(commit)) ? sent : undefined;
  } catch {
    return;
  }
}

/**
 * What to do where a branch can't be pushed since it was amended or rebased, and the remote still has its
 * former commits: to pull them would bring them back. Null where others have pushed, too.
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

/** For a push that was refused: fails with that explanation where it holds, and else as the push did. */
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

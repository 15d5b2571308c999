import {
  getRepositoryForMerge,
  hasGitCommandSucceeded,
  isChatWorktree,
  mergeTrees,
  runGit,
} from '../../../../../../base/node/git';
import type { AlreadyMergedCommits } from '../../publishing/publication-drafts';
import { wasHeadEverMergedIntoBase } from '../merge-checks';
import { readChatStartCommit } from '../own-work/chat-records';

/**
 * Finds the commits that a chat started from, if a squash or rebase has since merged their changes into the base
 * branch.
 */
export async function findMergedCommitsFromBeforeChat(
  checkout: string,
  baseRef: string,
): Promise<AlreadyMergedCommits | null> {
  const first = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const git = (...args: string[]) => runGit(args, checkout);
  if (!first || (await hasGitCommandSucceeded(git('merge-base', '--is-ancestor', first, baseRef))))
    return null;
  if (!(await wasHeadEverMergedIntoBase(checkout, { base: baseRef, head: first }))) return null;
  const commits = {
    base: baseRef,
    head: await git('rev-parse', 'HEAD'),
    lastSquashMergedCommit: first,
  };
  const merged = await mergeTrees(await getRepositoryForMerge(checkout), commits);
  return { last: first, ...('tree' in merged && { range: [baseRef, merged.tree] }) };
}

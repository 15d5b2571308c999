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
 * Finds the commits that a chat's branch already had when the chat began, and whose changes later reached the base
 * branch through a squash or rebase.
 */
export async function findAlreadyMergedCommitsOfChat(
  checkout: string,
  baseRef: string,
): Promise<AlreadyMergedCommits | null> {
  const start = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const git = (...args: string[]) => runGit(args, checkout);
  if (!start || (await hasGitCommandSucceeded(git('merge-base', '--is-ancestor', start, baseRef))))
    return null;
  if (!(await wasHeadEverMergedIntoBase(checkout, { base: baseRef, head: start }))) return null;
  const commits = {
    base: baseRef,
    head: await git('rev-parse', 'HEAD'),
    lastSquashMergedCommit: start,
  };
  // Merges the chat's own changes into the base. Diffing the base against the result then shows only the chat's
  // changes.
  const merged = await mergeTrees(await getRepositoryForMerge(checkout), commits);
  return { last: start, ...('tree' in merged && { range: [baseRef, merged.tree] }) };
}

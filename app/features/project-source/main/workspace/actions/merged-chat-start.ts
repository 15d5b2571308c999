import {
  getRepositoryForMerge,
  hasGitCommandSucceeded,
  isChatWorktree,
  mergeTrees,
  runGit,
} from '../../../../../../base/node/git';
import type { KnownWork } from '../../publishing/publication-drafts';
import { hasHadWorkOf } from '../has-work-of';
import { readChatStartCommit } from '../own-work/chat-records';

/** Finds the work that a chat began with, if the base branch has it as other commits, for example after a rebase. */
export async function findMergedChatStart(
  checkout: string,
  base: string,
): Promise<KnownWork | null> {
  const first = isChatWorktree(checkout) ? await readChatStartCommit(checkout) : '';
  const git = (...args: string[]) => runGit(args, checkout);
  if (!first || (await hasGitCommandSucceeded(git('merge-base', '--is-ancestor', first, base))))
    return null;
  if (!(await hasHadWorkOf(checkout, { base, head: first }))) return null;
  const commits = { base, head: await git('rev-parse', 'HEAD'), known: first };
  const merged = await mergeTrees(await getRepositoryForMerge(checkout), commits);
  return { last: first, ...('tree' in merged && { range: [base, merged.tree] }) };
}

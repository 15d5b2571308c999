import {
  getMergeRepository,
  isChatWorktree,
  isConfirmedByGit,
  mergeTrees,
  runGit,
} from '../../../../../../base/node/git';
import type { KnownWork } from '../../publishing/publication-drafts';
import { hasHadWorkOf } from '../has-work-of';
import { readFirstCommit } from './chat-notes';

/**
 * With what a chat began, where a branch has that as other commits: its user may have rebased or squashed them since.
 * Null where the branch lacks it, or has it as it was.
 */
export async function findKnownBeginning(root: string, base: string): Promise<KnownWork | null> {
  const first = isChatWorktree(root) ? await readFirstCommit(root) : '';
  const git = (...args: string[]) => runGit(args, root);
  if (!first || (await isConfirmedByGit(git('merge-base', '--is-ancestor', first, base))))
    return null;
  if (!(await hasHadWorkOf(root, { base, head: first }))) return null;
  const commits = { base, head: await git('rev-parse', 'HEAD'), known: first };
  const merged = await mergeTrees(await getMergeRepository(root), commits);
  return { last: first, ...('tree' in merged && { range: [base, merged.tree] }) };
}

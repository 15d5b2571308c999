import { commitWithoutNewEnvFiles, runGitAndSplitOutputAtNul } from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import type { GitCommitOptions, GitCommitResult } from './commit';
import { listUncommittedFiles } from './files-left-uncommitted';

interface KeptDraft {
  /** Identifies the branch, its last commit and the files for which the message was drafted. */
  key: string;
  message: string;
}

/** The last drafted message of each checkout, kept until it is used in a commit. */
const keptDrafts = new Map<string, KeptDraft>();

/** Lists the names of all files that a commit would contain. */
async function listFiles(checkout: string, stagedOnly: boolean): Promise<string[]> {
  if (!stagedOnly) return listUncommittedFiles(checkout);
  const listStaged = ['diff', '--cached', '--no-renames', '--name-only', '-z'];
  return runGitAndSplitOutputAtNul(listStaged, checkout);
}

/**
 * Commits with a drafted message. If the commit is refused, for example by a hook, the message is used again for the
 * next attempt with the same files.
 */
export async function commitWithDraft(
  checkout: string,
  { branch, localHeadSha }: GitPublishState,
  draft: () => Promise<string>,
  commit: (message: string) => Promise<GitCommitResult>,
  { stagedOnly = false, guest }: Pick<GitCommitOptions, 'stagedOnly' | 'guest'> = {},
): Promise<GitCommitResult> {
  // Excludes new files with secrets first, so that they aren't sent to the model that drafts the commit message.
  return commitWithoutNewEnvFiles(checkout, async () => {
    const files = await listFiles(checkout, stagedOnly);
    // Doesn't reuse the user's draft for a collaborator, because the draft may describe changes that the collaborator
    // isn't allowed to see.
    const isCollaborator = guest !== undefined;
    const key = [stagedOnly, isCollaborator, branch, localHeadSha, ...files].join('\0');
    const keptDraft = keptDrafts.get(checkout);
    const message = keptDraft?.key === key ? keptDraft.message : await draft();
    keptDrafts.set(checkout, { key, message });
    const result = await commit(message);
    if (result.success) keptDrafts.delete(checkout);
    return result;
  });
}

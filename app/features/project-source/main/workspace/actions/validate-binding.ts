/*
 * Checks that the git metadata saved with a conversation still fits what is on disk before an
 * operation may work in the checkout. The path comes from the metadata and must be a usable
 * checkout. The allowed-directory check then supplies the folder in which the metadata is compared
 * with what git reports. The operation runs last, inside the same callback, so it can't start if a
 * check has thrown.
 */
import { resolve } from 'node:path';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { isSameFolder } from '../../../../../../base/node/canonical-path';
import {
  findReasonCheckoutIsUnusable,
  readCheckoutAndGitFolderPaths,
} from '../../../../../../base/node/git';
import { isFolder } from '../../../../../../base/node/is-folder';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import { withRevalidatedAllowedProjectDirectory } from '../../files/allowed-directory';
import type { AllowedRoot } from '../../files/allowed-roots';
import { run } from '../run-command';

const GIT_BINDING_REPAIR_TIMEOUT_MS = 10_000;

export type PersistedBindingValidation<Result> =
  | { success: true; projectPath: string; result: Result }
  | { success: false; error: string; code?: 'WORKTREE_MISSING' };

/**
 * A failed git call gives null instead of an error, so that `checkBinding` can report the mismatch
 * in its own words.
 */
const readFolders = (folder: string) =>
  readCheckoutAndGitFolderPaths((args) =>
    run('git', args, folder, GIT_BINDING_REPAIR_TIMEOUT_MS),
  ).catch(() => null);

/** Throws unless the stored git metadata still matches this checkout and its repository. */
async function checkBinding(binding: ConversationGitMetadata, checkout: string): Promise<void> {
  const folders = await readFolders(checkout);
  if (!isSameFolder(folders?.topLevel, checkout)) {
    throw new Error('Persisted git path no longer identifies the expected checkout.');
  }
  if (binding.mode === 'local') {
    const isSameProject =
      isSameFolder(binding.repo_root, checkout) &&
      isSameFolder(binding.resolved_project_path, checkout);
    if (!isSameProject) {
      throw new Error('Persisted local git metadata does not match the registered project.');
    }
    return;
  }
  if (!isSameFolder(binding.worktree_path, checkout)) {
    throw new Error('Persisted worktree metadata does not match the registered checkout.');
  }
  if (!binding.repo_root || !isFolder(binding.repo_root)) {
    throw new Error('Original repository path for the worktree no longer exists.');
  }
  const projectFolders = await readFolders(binding.repo_root);
  // A worktree shares its common git folder with the repository it was made from, so equal paths
  // show that they belong together. If git can't read the repository, the right side is undefined
  // and the check fails.
  if (!folders || folders.common !== projectFolders?.common) {
    throw new Error('Persisted worktree no longer belongs to the expected repository.');
  }
}

/** Validates a conversation's stored git metadata, and then runs an operation in the conversation's checkout. */
export async function withValidatedPersistedGitProjectBinding<Result>(
  binding: ConversationGitMetadata | null | undefined,
  allowedRoots: Iterable<AllowedRoot>,
  operation: (checkout: string) => Promise<Result>,
): Promise<PersistedBindingValidation<Result>> {
  // In worktree mode, `repo_root` is no fallback, because it names the original repository and the
  // operation would run in the wrong checkout. Using `||` also skips empty strings.
  const path =
    binding?.mode === 'worktree'
      ? binding.worktree_path || binding.resolved_project_path
      : binding?.resolved_project_path || binding?.repo_root;
  if (!binding || !path) {
    return { success: false, error: 'Conversation git metadata is incomplete.' };
  }
  const checkout = resolve(path);
  const problem = findReasonCheckoutIsUnusable(checkout, binding.mode === 'worktree');
  if (problem) return { success: false, code: 'WORKTREE_MISSING', error: problem };
  try {
    return await withRevalidatedAllowedProjectDirectory(checkout, allowedRoots, async (folder) => {
      await checkBinding(binding, folder.path);
      // Awaited here so that an error from the operation, too, becomes a failure result.
      return { success: true, projectPath: folder.path, result: await operation(folder.path) };
    });
  } catch (error) {
    return { success: false, error: getErrorMessage(error) };
  }
}

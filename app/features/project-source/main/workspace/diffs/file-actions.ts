import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  getCheckoutRoot,
  removeStaleGitLocks,
  runGitCommand,
} from '../../../../../../base/node/git';
import { isFolder } from '../../../../../../base/node/is-folder';
import type { GitFileActionResult, GitRevertMode } from '../../../contract/diffs';
import { getSparseOptionForGitAdd } from '../../publishing/workspace-commit';
import { normaliseRelativeGitPath } from './relative-git-path';

/**
 * Runs a git command for one file, in a folder that the caller has authorized. Wildcards in the file's name have no
 * effect.
 */
async function runOnFile(
  root: string,
  command: readonly string[],
  path: string,
): Promise<GitFileActionResult> {
  if (!root) return { success: false, error: 'Project path is required' };
  if (!isFolder(root)) return { success: false, error: `Directory does not exist: ${root}` };
  await removeStaleGitLocks(root);
  const result = await runGitCommand(
    ['--literal-pathspecs', ...command, '--', path],
    getCheckoutRoot(root),
    {
      maxBuffer: GIT_LIST_MAX_OUTPUT_BYTES,
      // Allows more time, because the file may have several gigabytes.
      timeoutMs: GIT_HOOK_TIMEOUT_MS,
      includeErrorMessage: true,
    },
  );
  return result.code === 0
    ? { success: true, stdout: result.stdout }
    : { success: false, error: result.stderr || (result.errorMessage ?? '') };
}

/** Returns whether the path is a repository of its own, such as a submodule. Git silently ignores the files in it. */
const isRepository = (root: string, path: string) =>
  existsSync(join(getCheckoutRoot(root), path, '.git'));

/**
 * Returns whether a file still contains the markers of a merge conflict. If it were staged, git would treat the
 * conflict as resolved.
 */
async function hasConflictMarks(root: string, path: string): Promise<boolean> {
  const run = (...args: string[]) =>
    runGitCommand(['--literal-pathspecs', ...args, '--', path], getCheckoutRoot(root));
  const unmergedEntries = await run('ls-files', '--unmerged');
  if (!unmergedEntries.stdout) return false;
  const check = await run('diff', '--check');
  return check.stdout.includes('leftover conflict marker');
}

/** Stages a file. Fails if the file still has conflicts, or if it is a submodule with uncommitted changes. */
export async function stageProjectFile(
  root: string,
  filePath: string,
): Promise<GitFileActionResult> {
  const path = normaliseRelativeGitPath(filePath);
  if (await hasConflictMarks(root, path)) {
    return { success: false, error: `${path} still has conflicts. Resolve them first.` };
  }
  const sparseOption = await getSparseOptionForGitAdd(root);
  const result = await runOnFile(root, ['add', ...sparseOption], path);
  if (!result.success || !isRepository(root, path)) return result;

  // Staging a submodule only records its current commit, so uncommitted changes in the submodule have to be reported.
  const listChanges = ['diff', '--name-only', '--ignore-submodules=none'];
  const remainingChanges = await runOnFile(root, listChanges, path);
  if (remainingChanges.success && !remainingChanges.stdout) return result;
  const error = `The submodule ${path} has uncommitted changes. Commit them in the submodule first.`;
  return { success: false, error };
}

/**
 * Returns whether the file has staged content. A revert must keep the staged content, because there may be no other
 * copy.
 */
async function hasStagedContent(root: string, path: string): Promise<boolean> {
  const staged = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=AMT'];
  const result = await runGitCommand(
    ['--literal-pathspecs', ...staged, '--', path],
    getCheckoutRoot(root),
  );
  return result.code !== 0 || result.stdout !== '';
}

/** Returns whether the file was added with `git add --intent-to-add`, which stages its name, but not its content. */
async function isIntentToAdd(root: string, path: string): Promise<boolean> {
  const added = ['diff', '--name-only', '--no-renames', '--diff-filter=A'];
  const result = await runGitCommand(
    ['--literal-pathspecs', ...added, '--', path],
    getCheckoutRoot(root),
  );
  return result.stdout !== '';
}

/**
 * Reverts a file's staged or unstaged changes, or deletes an untracked file. Keeps the staged changes when only the
 * unstaged ones are reverted.
 */
export async function revertProjectFile(
  root: string,
  filePath: string,
  mode?: GitRevertMode,
): Promise<GitFileActionResult> {
  const path = normaliseRelativeGitPath(filePath);
  if (mode === 'staged') return runOnFile(root, ['restore', '--staged'], path);
  if (isRepository(root, path)) {
    const error = `${path} is a separate Git repository. Revert its files there.`;
    return { success: false, error };
  }
  if (mode === 'untracked') return runOnFile(root, ['clean', '-f'], path);
  // With `--intent-to-add`, git knows only the name of the new file. Reverting such a file means deleting it.
  if (await isIntentToAdd(root, path)) return runOnFile(root, ['rm', '--quiet', '--force'], path);
  // Restore the staged version if there is one, otherwise the version in HEAD.
  const source = (await hasStagedContent(root, path)) ? [] : ['--source=HEAD'];
  return runOnFile(root, ['restore', '--worktree', ...source], path);
}

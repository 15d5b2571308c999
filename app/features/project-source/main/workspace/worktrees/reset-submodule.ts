/*
 * Puts a submodule of a worktree back to what HEAD records, both in its folder and in the index. A
 * submodule that HEAD doesn't know is deleted instead, after `saveChanges` has backed up what
 * would be lost.
 */
import { join } from 'node:path';
import {
  checkOutSubmodule,
  hasGitEntry,
  returnOnGitError,
  runGit,
} from '../../../../../../base/node/git';
import { deleteFileOrFolder } from '../../../../../../base/node/remove-tree';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { readPathsFromGitOutput } from './carry-changes';
import { gitIn, STATUS, storeUncommittedFilesAsGitObjects } from './file-versions';
import { type StashCommit, saveStashCommit } from './stash-commit';

/**
 * The mode under which git records a submodule's commit in trees and in the index.
 */
const SUBMODULE_MODE = '160000';
export const isSubmodule = (version = ''): boolean => version.startsWith(`${SUBMODULE_MODE} `);

const STASH_TITLE = 'Backup of uncommitted changes in a submodule';

/**
 * Returns null only if there are no changed files and some ref contains HEAD. A commit that no ref
 * reaches is backed up even if no file has changed.
 */
async function saveChanges(folder: string): Promise<StashCommit | null> {
  const git = gitIn(folder);
  const changes = await readPathsFromGitOutput(folder, ...STATUS);
  const names = changes.map((entry) => entry.slice(3));
  const head = await git(['rev-parse', 'HEAD']);
  const refWithHead = await git(['for-each-ref', '--count=1', '--contains', head]);
  if (names.length === 0 && refWithHead) return null;
  const staged = await git(['write-tree']);
  const { tree } = await storeUncommittedFilesAsGitObjects(folder, names);
  return saveStashCommit(git, { head, files: tree, staged }, STASH_TITLE);
}

/**
 * Resets a submodule to the commit that is recorded in HEAD. If HEAD doesn't contain the submodule, removes it, and
 * returns a backup of its changes.
 */
export async function resetSubmoduleToHead(
  worktree: string,
  name: string,
): Promise<StashCommit | null> {
  const path = decodeGitPath(name);
  const folder = join(worktree, path);
  const git = gitIn(worktree);
  // Empty if HEAD has nothing at this path.
  const commit = await runGit(['rev-parse', '--verify', '--quiet', `HEAD:${path}`], worktree).catch(
    returnOnGitError(''),
  );
  if (!commit) {
    const savedChanges = hasGitEntry(folder) ? await saveChanges(folder) : null;
    await deleteFileOrFolder(folder);
    await git(['update-index', '--force-remove', '-z', '--stdin'], [name]);
    return savedChanges;
  }
  // A submodule that was never checked out has no files to reset, so only its index entry is
  // restored.
  if (hasGitEntry(folder)) await checkOutSubmodule(worktree, path, commit);
  await git(['update-index', '--add', '--cacheinfo', `${SUBMODULE_MODE},${commit},${name}`]);
  return null;
}

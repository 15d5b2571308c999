import { assertNoFileConflicts } from '../../publishing/commit';
import { findCheckout } from '../worktrees/checkout';
import {
  type FileVersions,
  filterFiles,
  findDifferingStagedVersions,
  gitIn,
  readVersionsOfUncommittedFiles,
  storeUncommittedFilesAsGitObjects,
  updateIndexFromFolder,
} from '../worktrees/file-versions';
import { isSubmodule, resetSubmoduleToHead } from '../worktrees/reset-submodule';
import { type StashCommit, saveStashCommit } from '../worktrees/stash-commit';
import { isDeleted, type UserFile } from './user-files';

const STASH_TITLE = 'Your changes, saved before removal from a chat';

async function listLost(worktree: string, head: string, files: FileVersions): Promise<string[]> {
  const names = [...files.keys()];
  const versions = await findCheckout(worktree, worktree)
    .then(({ repoRoot }) => readVersionsOfUncommittedFiles(repoRoot, names, { commit: head }))
    .catch((): FileVersions => new Map());
  return names.filter(
    (name) => !isDeleted(files.get(name)) && versions.get(name) !== files.get(name),
  );
}

/** Files that were removed from the worktree, and the commit that keeps them. */
interface RemovedFilesBackup {
  names: string[];
  commit: string;
  /** Whether the commit is in a submodule's repository. If so, `names` contains only the submodule, not its files. */
  isInSubmodule?: true;
  /** Whether the commit contains the staged versions of the files instead of the versions in the worktree. */
  isStaged?: boolean;
}

/** Removes the user's own changes from a chat's worktree. Returns backups of changes that exist nowhere else. */
export async function removeUserChangesFromWorktree(
  chatWorktree: string,
  userFiles: ReadonlyMap<string, UserFile>,
) {
  await assertNoFileConflicts(chatWorktree);
  const backups: RemovedFilesBackup[] = [];
  const versions = new Map<string, string>();
  for (const [name, { version }] of userFiles) {
    const backup = isSubmodule(version) ? await resetSubmoduleToHead(chatWorktree, name) : null;
    if (backup) backups.push({ names: [name], commit: backup.commit, isInSubmodule: true });
    if (!isSubmodule(version)) versions.set(name, version);
  }
  return versions.size > 0 ? [...(await removeFiles(chatWorktree, versions)), ...backups] : backups;
}

/** Resets files to the last commit. Backs up each file first, unless the project folder has the same version. */
async function removeFiles(worktree: string, files: FileVersions): Promise<RemovedFilesBackup[]> {
  const names = [...files.keys()];
  const git = gitIn(worktree);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const stagedTree = await git(['write-tree']);
  const { versions, tree: currentTree } = await storeUncommittedFilesAsGitObjects(worktree, names);
  if (names.some((name) => versions.get(name) !== files.get(name)))
    throw new Error('The chat’s files changed in the meantime. Try again.');
  const backups: (RemovedFilesBackup & StashCommit)[] = [];
  const stashLostVersions = async (candidates: FileVersions, savedTree?: string) => {
    const lostFiles = await listLost(worktree, head, candidates);
    if (lostFiles.length === 0) return;
    const tree = savedTree ?? (await storeUncommittedFilesAsGitObjects(worktree, lostFiles)).tree;
    const state = { head, files: tree, staged: `${head}^{tree}` };
    const stash = await saveStashCommit(git, state, STASH_TITLE);
    backups.push({ ...stash, names: lostFiles, isStaged: savedTree !== undefined });
  };
  await stashLostVersions(files);
  const staged = await findDifferingStagedVersions(git, head, stagedTree, files);
  await stashLostVersions(await filterFiles(staged, (name) => files.has(name)), stagedTree);
  try {
    await updateIndexFromFolder(git, worktree, names);
    // Unlike `git reset --hard`, this refuses to overwrite changed files.
    await git(['read-tree', '-m', '-u', currentTree, head]);
  } catch (error) {
    await git(['read-tree', '--reset', stagedTree]).catch(() => {});
    for (const { discard } of backups) await discard().catch(() => {});
    throw error;
  }
  return backups;
}

import { constants } from 'node:fs';
import { copyFile, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
  hasGitEntry,
  parseWorktrees,
  returnOnGitError,
  runCommand,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import { getGitExecutablePath } from '../git-host/host-git';
import { checkOutCommit, hasCommit } from './fetch-commit';

const LFS_POINTER = 'version https://git-lfs.github.com/spec/v1';
const LFS_OBJECT_ID = /^oid sha256:([0-9a-f]{64})$/m;
/** Matches the submodules in the output of `git ls-tree`. */
const SUBMODULE = /^160000 commit (?<commit>[0-9a-f]+)\t(?<path>.+)$/s;

/** Lists a project's folders on this computer, and all their worktrees. */
async function withWorktrees(folders: readonly string[]): Promise<string[]> {
  const listed = folders.filter(hasGitEntry).map(async (folder) => {
    const args = ['worktree', 'list', '--porcelain', '-z'];
    const list = await runGit(args, folder, { preserveOutput: true }).catch(returnOnGitError(''));
    return [folder, ...parseWorktrees(list).map(({ path }) => path)];
  });
  return [...new Set((await Promise.all(listed)).flat())].filter(hasGitEntry);
}

async function listPointers(versionFolder: string): Promise<string[]> {
  const search = async (text: string, ...files: string[]) => {
    const args = ['grep', '-l', '-z', '--fixed-strings', text, '--', ...files];
    const result = await runCommand(getGitExecutablePath(), args, versionFolder);
    const { code, stdout, stderr, spawnError } = result;
    // Exit code 1 means that nothing was found.
    if (spawnError || code > 1) throw new Error(stderr.trim() || 'git grep failed.');
    return stdout.split('\0').filter(Boolean);
  };
  const rules = await search('filter=lfs', '.gitattributes', '**/.gitattributes');
  return rules.length > 0 ? search(LFS_POINTER) : [];
}

/** Finds a file in the folders in which Git LFS stores fetched files. Returns null if the user hasn't fetched it. */
async function findLargeFile(lfsFolders: Iterable<string>, id: string): Promise<string | null> {
  for (const lfsFolder of lfsFolders) {
    const file = join(lfsFolder, id.slice(0, 2), id.slice(2, 4), id);
    if (await pathExists(file)) return file;
  }
  return null;
}

/**
 * Replaces the pointers that Git LFS stores in a commit with the large files themselves, if the user has fetched them.
 */
async function copyLargeFiles(versionFolder: string, checkouts: readonly string[]): Promise<void> {
  const pointerPaths = await listPointers(versionFolder);
  if (pointerPaths.length === 0) return;
  // Worktrees of the same repository share one LFS folder, so the list can contain duplicates.
  const lfsFolders = await Promise.all(
    checkouts.map(async (folder) => {
      const gitFolder = await runGit(['rev-parse', '--git-common-dir'], folder);
      return resolve(folder, gitFolder, 'lfs/objects');
    }),
  );
  for (const path of pointerPaths) {
    const text = await readFile(join(versionFolder, path), 'utf8');
    const id = text.startsWith(LFS_POINTER) ? LFS_OBJECT_ID.exec(text)?.[1] : undefined;
    const largeFile = id && (await findLargeFile(new Set(lfsFolders), id));
    if (largeFile) await copyFile(largeFile, join(versionFolder, path), constants.COPYFILE_FICLONE);
  }
}

async function listSubmodules(checkout: string): Promise<{ path: string; commit: string }[]> {
  const entries = await runGitAndSplitOutputAtNul(['ls-tree', '-r', '-z', 'HEAD'], checkout);
  return entries.flatMap((entry) => {
    const { path, commit } = SUBMODULE.exec(entry)?.groups ?? {};
    return path && commit ? [{ path, commit }] : [];
  });
}

/**
 * Checks out a commit in a new folder, with its submodules and Git LFS files. Copies these from the user's own
 * checkouts and never downloads them, because the commit could name a malicious server. Leaves out whatever the user
 * hasn't fetched.
 */
export async function checkOutCommitWithSubmodules(
  repository: string,
  commit: string,
  folder: string,
  projectFolders: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  await checkOutCommit(repository, commit, folder, signal);
  const checkouts = await withWorktrees(projectFolders);
  await copyLargeFiles(folder, checkouts);
  for (const submodule of await listSubmodules(folder)) {
    const { path } = submodule;
    const fetchedFolders = checkouts.map((checkout) => join(checkout, path)).filter(hasGitEntry);
    if (fetchedFolders.length === 0) continue;

    const containCommit = await Promise.all(
      fetchedFolders.map((fetchedFolder) => hasCommit(fetchedFolder, submodule.commit, false)),
    );
    const source = fetchedFolders[containCommit.indexOf(true)];
    if (!source) {
      throw new Error(
        `The submodule ${path} is outdated. Run “git submodule update” in the project folder, then publish again.`,
      );
    }
    await checkOutCommitWithSubmodules(
      await realpath(source),
      submodule.commit,
      join(folder, path),
      fetchedFolders,
      signal,
    );
  }
}

import { constants } from 'node:fs';
import { copyFile, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
  hasGitEntry,
  listWithGit,
  parseWorktrees,
  returnOnGitError,
  runCommand,
  runGit,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import { getHostGitPath } from '../git-host/host-git';
import { checkOutCommit, hasCommit } from './fetch-commit';

const LFS_POINTER = 'version https://git-lfs.github.com/spec/v1';

/** Lists a project's folders on this computer, and all their worktrees. */
async function withWorktrees(folders: readonly string[]): Promise<string[]> {
  const listed = folders.filter(hasGitEntry).map(async (folder) => {
    const args = ['worktree', 'list', '--porcelain', '-z'];
    const list = await runGit(args, folder, { preserveOutput: true }).catch(returnOnGitError(''));
    return [folder, ...parseWorktrees(list).map(({ path }) => path)];
  });
  return [...new Set((await Promise.all(listed)).flat())].filter(hasGitEntry);
}

async function listPointers(version: string): Promise<string[]> {
  const search = async (text: string, ...files: string[]) => {
    const args = ['grep', '-l', '-z', '--fixed-strings', text, '--', ...files];
    const result = await runCommand(getHostGitPath(), args, version);
    const { code, stdout, stderr, spawnError } = result;
    // Exit code 1 means that nothing was found.
    if (spawnError || code > 1) throw new Error(stderr.trim() || 'git grep failed.');
    return stdout.split('\0').filter(Boolean);
  };
  const rules = await search('filter=lfs', '.gitattributes', '**/.gitattributes');
  return rules.length > 0 ? search(LFS_POINTER) : [];
}

/**
 * Replaces the pointers that Git LFS stores in a commit by the large files themselves, as far as the user has fetched
 * them.
 */
async function copyLargeFiles(version: string, checkouts: readonly string[]): Promise<void> {
  const pointers = await listPointers(version);
  if (pointers.length === 0) return;
  const stores = await Promise.all(
    checkouts.map(async (folder) =>
      resolve(folder, await runGit(['rev-parse', '--git-common-dir'], folder), 'lfs/objects'),
    ),
  );
  for (const path of pointers) {
    const text = await readFile(join(version, path), 'utf8');
    const [, id = ''] = /^oid sha256:([0-9a-f]{64})$/m.exec(text) ?? [];
    if (!id || !text.startsWith(LFS_POINTER)) continue;
    for (const store of new Set(stores)) {
      const file = join(store, id.slice(0, 2), id.slice(2, 4), id);
      if (!(await pathExists(file))) continue;
      await copyFile(file, join(version, path), constants.COPYFILE_FICLONE);
      break;
    }
  }
}

/**
 * Checks out a commit in a new folder, with its submodules and Git LFS files. These are copied from the user's own
 * checkouts, because anyone may control the addresses in a commit. Those that the user has never fetched are left out.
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
  for (const entry of await listWithGit(['ls-tree', '-r', '-z', 'HEAD'], folder)) {
    const [, inner = '', path = ''] = /^160000 commit ([0-9a-f]+)\t(.+)$/s.exec(entry) ?? [];
    if (!path) continue;
    const fetched = checkouts.map((checkout) => join(checkout, path)).filter(hasGitEntry);
    const containsCommit = await Promise.all(
      fetched.map((place) => hasCommit(place, inner, false)),
    );
    const source = fetched[containsCommit.indexOf(true)];
    if (source)
      await checkOutCommitWithSubmodules(
        await realpath(source),
        inner,
        join(folder, path),
        fetched,
        signal,
      );
    else if (fetched.length > 0) {
      throw new Error(
        `The submodule ${path} is outdated in the project folder. Run “git submodule update” there, then publish again.`,
      );
    }
  }
}

import { lstat } from 'node:fs/promises';
import { foldersOf, ifNothing, listWithGit } from '../../../../../base/node/git';
import { pathIn, readablePath } from '../workspace/checkpoints/checkpoint-git';
import { readOpenVersions } from '../workspace/worktrees/file-versions';

/** A command line has room for these. */
const MOST_FILES = 1000;

/**
 * Lists the untracked and ignored files of a checkout that are where a commit has other files or folders. If the user
 * merged that commit, git would overwrite the ignored ones for good, and refuse because of the others.
 */
async function listFilesInTheWay(root: string, commit: string): Promise<string[]> {
  const list = (...args: string[]) => listWithGit(args, root, { encoding: 'latin1' });
  const flags = ['-r', '--name-only', '--no-renames', '--diff-filter=A', '-z'];
  const files = new Set(
    await list('diff-tree', ...flags, 'HEAD', commit, '--').catch(ifNothing([])),
  );
  const found: string[] = [];
  for (const name of new Set([...files, ...[...files].flatMap(foldersOf)])) {
    const status = await lstat(pathIn(root, name)).catch(() => null);
    if (status && (files.has(name) || !status.isDirectory())) found.push(readablePath(name));
  }
  if (found.length === 0) return [];
  const paths = found.slice(0, MOST_FILES);
  const others = await list('--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...paths);
  const isRepository = (name: string) => name.endsWith('/');
  const single = others.filter((name) => !isRepository(name));
  const different = await readOpenVersions(root, single, { commit });
  return others.filter((name) => isRepository(name) || different.has(name)).map(readablePath);
}

/** Asks the user to move such files before a merge. All are named, as git would overwrite those that stay. */
export async function askToMoveFiles(root: string, commit: string): Promise<string> {
  const names = await listFilesInTheWay(root, commit);
  return names.length > 0 ? `Move ${names.join(', ')} out of your project folder first.` : '';
}

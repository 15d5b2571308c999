import { lstat } from 'node:fs/promises';
import {
  getParentFolders,
  returnOnGitError,
  runGitListCommand,
} from '../../../../../base/node/git';
import { pathIn, readablePath } from '../workspace/checkpoints/checkpoint-git';
import { readOpenVersions } from '../workspace/worktrees/file-versions';

/** The number of paths that are passed to git at once, because the length of a command line is limited. */
const PATHS_AT_ONCE = 1000;

/**
 * Lists untracked and ignored files that a merge of the commit would replace. Git would overwrite the ignored ones
 * without a warning, and refuse the merge because of the others.
 */
async function listFilesInTheWay(root: string, commit: string): Promise<string[]> {
  const list = (...args: string[]) => runGitListCommand(args, root, { encoding: 'latin1' });
  const flags = ['-r', '--name-only', '--no-renames', '--diff-filter=A', '-z'];
  const files = new Set(
    await list('diff-tree', ...flags, 'HEAD', commit, '--').catch(returnOnGitError([])),
  );
  const found: string[] = [];
  for (const name of new Set([...files, ...[...files].flatMap(getParentFolders)])) {
    const status = await lstat(pathIn(root, name)).catch(() => null);
    if (status && (files.has(name) || !status.isDirectory())) found.push(readablePath(name));
  }
  const others: string[] = [];
  for (let start = 0; start < found.length; start += PATHS_AT_ONCE) {
    const paths = found.slice(start, start + PATHS_AT_ONCE);
    const untracked = ['--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...paths];
    others.push(...(await list(...untracked)));
  }
  const isRepository = (name: string) => name.endsWith('/');
  const single = others.filter((name) => !isRepository(name));
  const different = await readOpenVersions(root, single, { commit });
  return others.filter((name) => isRepository(name) || different.has(name)).map(readablePath);
}

/**
 * Returns a sentence that asks the user to move these files before a merge, or an empty text if there are none. It
 * names all files, because git would overwrite any that stay.
 */
export async function askToMoveFiles(root: string, commit: string): Promise<string> {
  const names = await listFilesInTheWay(root, commit);
  return names.length > 0 ? `Move ${names.join(', ')} out of your project folder first.` : '';
}

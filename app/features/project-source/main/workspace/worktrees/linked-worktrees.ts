import { readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { commonFolderOf, gitFolderOf } from '../../../../../../base/node/git';

export interface LinkedWorktree {
  path: string;
  /** Git's own folder of it. */
  gitFolder: string;
}

/** What a repository knows of worktrees beside its own folder, also of those that are lost. */
export async function listLinkedWorktrees(commonFolder: string): Promise<LinkedWorktree[]> {
  const all = join(commonFolder, 'worktrees');
  const names = await readdir(all).catch(() => []);
  const read = async (name: string): Promise<LinkedWorktree[]> => {
    const gitFolder = join(all, name);
    const link = await readFile(join(gitFolder, 'gitdir'), 'utf8').catch(() => '');
    return link ? [{ path: dirname(resolve(gitFolder, link.trim())), gitFolder }] : [];
  };
  return (await Promise.all(names.map(read))).flat();
}

/** Those of the project that are there, but for one of them. */
export async function listOtherWorktrees(worktree: string): Promise<LinkedWorktree[]> {
  const own = gitFolderOf(worktree);
  if (!own) return [];
  const all = await listLinkedWorktrees(await commonFolderOf(own));
  return all.filter(
    ({ path, gitFolder }) => basename(gitFolder) !== basename(own) && gitFolderOf(path),
  );
}

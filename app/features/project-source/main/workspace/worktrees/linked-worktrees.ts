import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import {
  findGitFolder,
  getProjectFolderOfWorktree,
  hasGitEntry,
} from '../../../../../../base/node/git';

export interface LinkedWorktree {
  path: string;
  /** The folder in which git stores the state of this worktree. */
  gitFolder: string;
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Returns the git folder that all worktrees of the repository share, even if this worktree no longer exists. */
export function getCommonGitFolder(worktree: string): string {
  const checkout = [worktree, getProjectFolderOfWorktree(worktree)].find(hasGitEntry) ?? worktree;
  const gitFolder = findGitFolder(checkout) ?? join(worktree, '.git');
  const parent = dirname(gitFolder);
  return basename(parent) === 'worktrees' ? dirname(parent) : gitFolder;
}

/** Lists the linked worktrees that a repository knows, including those whose folders are missing. */
export function listLinkedWorktrees(commonFolder: string): LinkedWorktree[] {
  const worktreesFolder = join(commonFolder, 'worktrees');
  const names = existsSync(worktreesFolder) ? readdirSync(worktreesFolder) : [];
  return names.flatMap((name) => {
    const gitFolder = join(worktreesFolder, name);
    const link = readIfThere(join(gitFolder, 'gitdir'));
    return link ? [{ path: dirname(resolve(gitFolder, link.trim())), gitFolder }] : [];
  });
}

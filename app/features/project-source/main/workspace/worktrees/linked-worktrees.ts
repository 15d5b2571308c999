import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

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

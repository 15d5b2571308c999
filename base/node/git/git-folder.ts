import { lstatSync, readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { readFileIfPresent } from '../private-file';

/**
 * Returns whether a folder contains an entry named `.git`: a folder, the file of a linked worktree, or a symbolic link.
 */
export function hasGitEntry(folder: string): boolean {
  try {
    return lstatSync(join(folder, '.git'), { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/** Returns the git folder of a linked worktree, given the text of the worktree's `.git` file. */
export function parseLinkedGitFolder(worktree: string, gitFileText: string): string | null {
  const [, folder] = /^gitdir: (.+?)[\r\n]*$/s.exec(gitFileText) ?? [];
  return folder ? resolve(worktree, folder) : null;
}

/** Returns the top-level folder of the checkout that contains a folder, or the folder itself outside a repository. */
export function getCheckoutRoot(folder: string): string {
  for (let current = folder; ; current = dirname(current)) {
    if (hasGitEntry(current)) return current;
    if (dirname(current) === current) return folder;
  }
}

/** Returns the git folder of the checkout that contains a folder, or null outside a repository. */
export function findGitFolder(folder: string): string | null {
  const topLevel = getCheckoutRoot(folder);
  const entry = join(topLevel, '.git');
  const status = statSync(entry, { throwIfNoEntry: false });
  if (!status) return null;
  return status.isFile() ? parseLinkedGitFolder(topLevel, readFileSync(entry, 'utf8')) : entry;
}

/**
 * Returns the path of the lock file that exists while git changes a checkout's files or index. Returns an empty string
 * outside a repository.
 */
export function getIndexLockPath(checkout: string): string {
  const gitFolder = findGitFolder(checkout);
  return gitFolder ? join(gitFolder, 'index.lock') : '';
}

/** Returns the git folder that all worktrees of a repository share, given the git folder of any of them. */
export async function resolveCommonGitFolder(gitFolder: string): Promise<string> {
  const shared = await readFileIfPresent(join(gitFolder, 'commondir'));
  return resolve(gitFolder, shared?.replace(/[\r\n]+$/, '') ?? '');
}

/**
 * Reads the commit of a ref from the ref's own file or from `packed-refs`. Returns null if only git itself can find it.
 */
export async function readRefFile(gitFolder: string, ref: string): Promise<string | null> {
  const written = await readFileIfPresent(join(gitFolder, ref)).catch(() => '');
  if (written !== null) return /^[0-9a-f]{40}\n$/.test(written) ? written.trim() : null;
  const packed = await readFile(join(gitFolder, 'packed-refs'), 'latin1').catch(() => '');
  const end = packed.indexOf(` ${Buffer.from(ref).toString('latin1')}\n`);
  const commit = packed.slice(packed.lastIndexOf('\n', end) + 1, Math.max(end, 0));
  return /^[0-9a-f]{40}$/.test(commit) ? commit : null;
}

/** Reads the checked-out branch and its commit without running git. Returns null if only git itself can find them. */
export async function readCurrentBranch(
  folder: string,
): Promise<{ ref: string; commit: string } | null> {
  const gitFolder = findGitFolder(folder);
  const head = gitFolder && (await readFile(join(gitFolder, 'HEAD'), 'utf8').catch(() => ''));
  const [, ref] = /^ref: (refs\/heads\/.+)\n$/.exec(head || '') ?? [];
  const commit =
    gitFolder && ref && (await readRefFile(await resolveCommonGitFolder(gitFolder), ref));
  return ref && commit ? { ref, commit } : null;
}

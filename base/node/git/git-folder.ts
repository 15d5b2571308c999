import { lstatSync, readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { readFileIfPresent } from '../private-file';

/** True for whatever has this name: a folder, the file of a linked worktree, a link. */
export function hasGitEntry(folder: string): boolean {
  try {
    return lstatSync(join(folder, '.git'), { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/** Where git keeps its files of a worktree, by the text of the worktree's `.git`. */
export function linkedGitFolder(worktree: string, link: string): string | null {
  const [, folder] = /^gitdir: (.+?)[\r\n]*$/s.exec(link) ?? [];
  return folder ? resolve(worktree, folder) : null;
}

/** The folder from which git counts its names; the folder itself where none has a repository. */
export function topLevelOf(folder: string): string {
  for (let current = folder; ; current = dirname(current)) {
    if (hasGitEntry(current)) return current;
    if (dirname(current) === current) return folder;
  }
}

/** Git's own folder of a checkout, or of a folder in one; null where there is no repository. */
export function gitFolderOf(folder: string): string | null {
  const topLevel = topLevelOf(folder);
  const entry = join(topLevel, '.git');
  const found = statSync(entry, { throwIfNoEntry: false });
  if (!found) return null;
  return found.isFile() ? linkedGitFolder(topLevel, readFileSync(entry, 'utf8')) : entry;
}

/** There while git changes the files of a checkout or its list of them; empty where there is no repository. */
export function indexLockOf(checkout: string): string {
  const gitFolder = gitFolderOf(checkout);
  return gitFolder ? join(gitFolder, 'index.lock') : '';
}

/** Git's own folder that all worktrees of a repository share. */
export async function commonFolderOf(gitFolder: string): Promise<string> {
  const shared = await readFileIfPresent(join(gitFolder, 'commondir'));
  return resolve(gitFolder, shared?.replace(/[\r\n]+$/, '') ?? '');
}

/** The commit of a ref, by its own file or by the one in which git packs them; null where only git itself can tell. */
export async function readRefFile(gitFolder: string, ref: string): Promise<string | null> {
  const written = await readFileIfPresent(join(gitFolder, ref)).catch(() => '');
  if (written !== null) return /^[0-9a-f]{40}\n$/.test(written) ? written.trim() : null;
  const packed = await readFile(join(gitFolder, 'packed-refs'), 'latin1').catch(() => '');
  const end = packed.indexOf(` ${Buffer.from(ref).toString('latin1')}\n`);
  const commit = packed.slice(packed.lastIndexOf('\n', end) + 1, Math.max(end, 0));
  return /^[0-9a-f]{40}$/.test(commit) ? commit : null;
}

/** The branch that is checked out, with its commit; null where only git itself can tell. */
export async function readBranchFile(
  folder: string,
): Promise<{ ref: string; commit: string } | null> {
  const gitFolder = gitFolderOf(folder);
  const head = gitFolder && (await readFile(join(gitFolder, 'HEAD'), 'utf8').catch(() => ''));
  const [, ref] = /^ref: (refs\/heads\/.+)\n$/.exec(head || '') ?? [];
  const commit = gitFolder && ref && (await readRefFile(await commonFolderOf(gitFolder), ref));
  return ref && commit ? { ref, commit } : null;
}

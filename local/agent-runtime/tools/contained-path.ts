import { AsyncLocalStorage } from 'node:async_hooks';
import { constants } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { type HidingRule, isHiddenBy } from '../../../base/node/hidden-file';
import { getGitPath } from './runtime-git-path';

/** A tool call that is refused or cannot work; the model reads the message. */
export class ToolRefusal extends Error {
  override name = 'ToolRefusal';
}

const hiding = new AsyncLocalStorage<HidingRule>();

/** Whatever the operation does in a folder, it comes to none of the files that the rule hides there. */
export const runWithHiddenFiles = <Result>(rule: HidingRule, operation: () => Result): Result =>
  hiding.run(rule, operation);

/** What is hidden from the operation under way; undefined where it may see everything. */
export const getCurrentHidingRule = (): HidingRule | undefined => hiding.getStore();

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

function hasCode(error: unknown, ...codes: string[]): boolean {
  return codes.includes((error as NodeJS.ErrnoException)?.code ?? '');
}

/**
 * The real place of a path that a tool was given, which may not exist yet. Every link on the way is
 * followed, and a place outside the folder is refused.
 */
export async function resolvePathInside(folder: string, given: string): Promise<string> {
  if (given.includes('\0')) throw new ToolRefusal('A path cannot hold a NUL character.');
  const root = await realpath(folder);
  const missing: string[] = [];
  for (let current = resolve(folder, given); ; current = dirname(current)) {
    const real = await realpath(current).catch(async (error: unknown) => {
      if (hasCode(error, 'ENOTDIR')) throw new ToolRefusal(`A part of ${given} is a file.`);
      if (hasCode(error, 'ELOOP')) throw new ToolRefusal(`${given} is a link to itself.`);
      if (!hasCode(error, 'ENOENT')) throw error;
      // A link whose target is missing would be created through, wherever it points.
      const link = await lstat(current).catch(() => null);
      if (link) throw new ToolRefusal(`${given} leads through a broken link.`);
      return null;
    });
    if (real !== null) {
      const place = join(real, ...missing);
      if (!isInside(root, place)) throw new ToolRefusal(`${given} is outside the project.`);
      const rule = getCurrentHidingRule();
      if (rule && (await isHiddenBy(rule, root, relative(root, place), getGitPath()))) {
        throw new ToolRefusal(`Only the host of this chat can see ${given}.`);
      }
      return place;
    }
    missing.unshift(basename(current));
  }
}

/**
 * Like `resolvePathInside`, for writing: git's own files could make git run commands. A folder becomes a
 * repository, whose settings git follows, by a file HEAD and two folders.
 */
export async function resolveWritablePath(folder: string, given: string): Promise<string> {
  const place = await resolvePathInside(folder, given);
  const parts = relative(await realpath(folder), place).split(sep);
  if (place === (await realpath(folder))) throw new ToolRefusal(`${given} is a folder.`);
  if (parts.some((part) => part.toLowerCase() === '.git')) {
    throw new ToolRefusal("Git's own files can only be changed with git commands.");
  }
  if (parts.at(-1)?.toLowerCase() === 'head') {
    throw new ToolRefusal('Git could take the folder of a file with this name for a repository.');
  }
  return place;
}

/** Opens an existing regular file for reading; a link put in its place meanwhile is not followed. */
export async function openFileInside(folder: string, given: string): Promise<FileHandle> {
  const place = await resolvePathInside(folder, given);
  const file = await open(
    place,
    constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK,
  ).catch((error: unknown) => {
    if (hasCode(error, 'ENOENT')) throw new ToolRefusal(`${given} does not exist.`);
    if (hasCode(error, 'EACCES', 'EPERM')) throw new ToolRefusal(`${given} may not be read.`);
    if (hasCode(error, 'ENXIO', 'ELOOP')) throw new ToolRefusal(`${given} is not a file.`);
    throw error;
  });
  const isFile = (await file.stat()).isFile();
  if (isFile) return file;
  await file.close();
  throw new ToolRefusal(`${given} is not a file.`);
}

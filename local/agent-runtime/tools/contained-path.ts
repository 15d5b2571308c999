import { AsyncLocalStorage } from 'node:async_hooks';
import { constants } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { type FileHidingRule, isFileHiddenByRule } from '../../../base/node/hidden-file';
import { getGitPath } from './runtime-git-path';

/** The error of a tool call that is refused or can't work. The model reads its message. */
export class ToolRefusal extends Error {
  override name = 'ToolRefusal';
}

const hiding = new AsyncLocalStorage<FileHidingRule>();

export const runWithoutAccessToHiddenFiles = <Result>(
  hidingRule: FileHidingRule,
  operation: () => Result,
): Result => hiding.run(hidingRule, operation);

/** Returns the rule that hides files from the current operation, or undefined if the operation may access all files. */
export const getHidingRuleForCurrentToolCall = (): FileHidingRule | undefined => hiding.getStore();

export function isPathInside(folder: string, path: string): boolean {
  const relativePath = relative(folder, path);
  return (
    relativePath === '' ||
    (relativePath !== '..' && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath))
  );
}

function hasCode(error: unknown, ...codes: string[]): boolean {
  return codes.includes((error as NodeJS.ErrnoException)?.code ?? '');
}

/** Returns the real path of a file or folder that a tool call names, or null if there is none at this path. */
async function findRealPath(existingPath: string, namedPath: string): Promise<string | null> {
  try {
    return await realpath(existingPath);
  } catch (error) {
    if (hasCode(error, 'ENOTDIR')) throw new ToolRefusal(`A part of ${namedPath} is a file.`);
    if (hasCode(error, 'ELOOP')) throw new ToolRefusal(`${namedPath} is a link to itself.`);
    if (!hasCode(error, 'ENOENT')) throw error;
    // Refuses links to missing files, because writing to such a link would create the file, even outside the project.
    const link = await lstat(existingPath).catch(() => null);
    if (link) throw new ToolRefusal(`${namedPath} leads through a broken link.`);
    return null;
  }
}

/**
 * Returns the real path for a path that was passed to a tool. The file doesn't have to exist. Follows all symbolic
 * links, and refuses paths outside the folder.
 */
export async function resolvePathInside(folder: string, path: string): Promise<string> {
  if (path.includes('\0')) throw new ToolRefusal('A path cannot hold a NUL character.');
  const root = await realpath(folder);

  const missingNames: string[] = [];
  let currentPath = resolve(folder, path);
  let realPath = await findRealPath(currentPath, path);
  while (realPath === null) {
    missingNames.unshift(basename(currentPath));
    currentPath = dirname(currentPath);
    realPath = await findRealPath(currentPath, path);
  }

  const fullPath = join(realPath, ...missingNames);
  if (!isPathInside(root, fullPath)) throw new ToolRefusal(`${path} is outside the project.`);
  const rule = getHidingRuleForCurrentToolCall();
  const isHidden =
    rule && (await isFileHiddenByRule(rule, root, relative(root, fullPath), getGitPath()));
  if (isHidden) throw new ToolRefusal(`Only the host of this chat can see ${path}.`);
  return fullPath;
}

/**
 * Works like `resolvePathInside`, but refuses git's own files and files named HEAD. A file named HEAD can make git
 * treat its folder as a repository, whose configuration can run commands.
 */
export async function resolveWritablePath(folder: string, path: string): Promise<string> {
  const resolvedPath = await resolvePathInside(folder, path);
  const root = await realpath(folder);
  if (resolvedPath === root) throw new ToolRefusal(`${path} is a folder.`);
  const parts = relative(root, resolvedPath).split(sep);
  if (parts.some((part) => part.toLowerCase() === '.git')) {
    throw new ToolRefusal("Git's own files can only be changed with git commands.");
  }
  if (parts.at(-1)?.toLowerCase() === 'head') {
    throw new ToolRefusal('Git could take the folder of a file with this name for a repository.');
  }
  return resolvedPath;
}

/** Opens an existing regular file for reading. If a link has replaced it in the meantime, the link isn't followed. */
export async function openFileInside(folder: string, path: string): Promise<FileHandle> {
  const resolvedPath = await resolvePathInside(folder, path);
  // Without `O_NONBLOCK`, opening a named pipe would wait until another program writes to it.
  const file = await open(
    resolvedPath,
    constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK,
  ).catch((error: unknown) => {
    if (hasCode(error, 'ENOENT')) throw new ToolRefusal(`${path} does not exist.`);
    if (hasCode(error, 'EACCES', 'EPERM')) throw new ToolRefusal(`${path} may not be read.`);
    if (hasCode(error, 'ENXIO', 'ELOOP')) throw new ToolRefusal(`${path} is not a file.`);
    throw error;
  });
  const isFile = (await file.stat()).isFile();
  if (isFile) return file;
  await file.close();
  throw new ToolRefusal(`${path} is not a file.`);
}

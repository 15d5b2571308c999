import { posix, sep } from 'node:path';

/** Converts a path to git's notation, in which slashes separate folders. A backslash stays if it is part of a name. */
export const asGitPath = (path: string): string => (sep === '/' ? path : path.replaceAll(sep, '/'));

/** Converts a path to git's notation, relative to the checkout. Throws if the path is outside the checkout. */
export function normaliseRelativeGitPath(filePath: string): string {
  if (!filePath) throw new Error('File path is required');
  const path = posix.normalize(
    asGitPath(filePath)
      .replace(/^\.\/+/, '')
      .replace(/^\/+/, ''),
  );
  if (!path || path === '.' || path === '..' || path.startsWith('../')) {
    throw new Error(`File path must be project-relative: ${filePath}`);
  }
  return path;
}

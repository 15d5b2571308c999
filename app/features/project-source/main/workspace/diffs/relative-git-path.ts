import { posix, sep } from 'node:path';

/** In git's names every separator is a slash. Where a backslash is none, it belongs to a name. */
export const asGitPath = (path: string): string => (sep === '/' ? path : path.replaceAll(sep, '/'));

/** A path as git names it, relative to the checkout; anything outside of it is refused. */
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

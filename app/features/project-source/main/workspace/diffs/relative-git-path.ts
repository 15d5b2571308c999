import { posix, sep } from 'node:path';

/**
 * Replaces the system's path separators by slashes, as git does. On macOS and Linux, a backslash is part of a name, and
 * stays.
 */
export const toGitPath = (path: string): string => (sep === '/' ? path : path.replaceAll(sep, '/'));

/**
 * Converts a path to the form that git uses: relative to the checkout, with slashes. Throws if the path is outside the
 * checkout.
 */
export function normaliseRelativeGitPath(filePath: string): string {
  if (!filePath) throw new Error('File path is required');
  const path = posix.normalize(
    toGitPath(filePath)
      .replace(/^\.\/+/, '')
      .replace(/^\/+/, ''),
  );
  if (!path || path === '.' || path === '..' || path.startsWith('../')) {
    throw new Error(`File path must be project-relative: ${filePath}`);
  }
  return path;
}

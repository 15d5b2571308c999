import { posix } from 'node:path';

/** A path as git names it, relative to the checkout; anything outside of it is refused. */
export function normaliseRelativeGitPath(filePath: string): string {
  if (!filePath) throw new Error('File path is required');
  const path = posix.normalize(
    filePath
      .replaceAll('\\', '/')
      .replace(/^\.\/+/, '')
      .replace(/^\/+/, ''),
  );
  if (!path || path === '.' || path === '..' || path.startsWith('../')) {
    throw new Error(`File path must be project-relative: ${filePath}`);
  }
  return path;
}

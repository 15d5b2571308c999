import { constants, type Stats } from 'node:fs';
import { isAbsolute, relative } from 'node:path';

export type FileIdentity = Pick<Stats, 'dev' | 'ino'>;

/**
 * The flags for opening a file without following a symbolic link, and without waiting for the other end of a named
 * pipe.
 */
export const NO_FOLLOW_FLAGS = constants.O_NOFOLLOW | constants.O_NONBLOCK;

export const sameFileIdentity = (first: FileIdentity, second: FileIdentity): boolean =>
  first.dev === second.dev && first.ino === second.ino;

/**
 * Returns whether a path is inside the root folder. Compares only the paths, so both have to be real paths without
 * symbolic links. A file in the root folder whose name begins with "..", such as "..notes", counts as outside.
 */
export function isPathInsideRoot(root: string, target: string): boolean {
  const relativePath = relative(root, target);
  return !relativePath.startsWith('..') && !isAbsolute(relativePath);
}

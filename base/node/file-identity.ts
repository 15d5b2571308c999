import { constants, type Stats } from 'node:fs';
import { isAbsolute, relative } from 'node:path';

export type FileIdentity = Pick<Stats, 'dev' | 'ino'>;

/** Opens what is there and never another place's file; a named pipe keeps nobody waiting. */
export const OPEN_AS_IT_IS = constants.O_NOFOLLOW | constants.O_NONBLOCK;

export const sameFileIdentity = (one: FileIdentity, other: FileIdentity): boolean =>
  one.dev === other.dev && one.ino === other.ino;

/** Takes real paths: it looks at no file. A name that begins with two dots counts as a way out. */
export function isPathInsideRoot(root: string, target: string): boolean {
  const way = relative(root, target);
  return !way.startsWith('..') && !isAbsolute(way);
}

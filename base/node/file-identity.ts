import { constants, type Stats } from 'node:fs';
import { isAbsolute, relative, sep } from 'node:path';

export type FileIdentity = Pick<Stats, 'dev' | 'ino'>;

/** Opens what is there and never another place's file; a named pipe keeps nobody waiting. */
export const OPEN_AS_IT_IS = constants.O_NOFOLLOW | constants.O_NONBLOCK;

export const sameFileIdentity = (one: FileIdentity, other: FileIdentity): boolean =>
  one.dev === other.dev && one.ino === other.ino;

/** Takes real paths: it looks at no file. */
export function isPathInsideRoot(root: string, target: string): boolean {
  const way = relative(root, target);
  // A name can begin with two dots, too.
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

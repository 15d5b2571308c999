import { basename, relative } from 'node:path';
import { unescape as decodePercents } from 'node:querystring';

export const PUBLIC_FOLDER = /(?:^|\/)(?:public|static)\//;

/** Returns a path or an address in a form that is equal for all its spellings. Some servers decode them repeatedly. */
export const toComparable = (path: string): string =>
  decodePercents(decodePercents(decodePercents(path)))
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}_.-]+(?:\.[^\p{L}\p{N}_.-]+)*/gu, '/');

/**
 * Returns whether a comparable address contains a file's path, as seen from a folder that the app may serve: a public
 * folder, one of `knownFolders`, or any folder above these. The parts of the path can be in separate parameters, such as
 * `?name=users.json&folder=data`.
 */
export function isOwnAddress(
  address: string,
  path: string,
  knownFolders: readonly string[],
): boolean {
  // Two dots can lead from any folder to the file.
  if (address.includes('/..')) return true;
  const ownPaths = knownFolders.map((folder) => relative(folder, path).replaceAll('../', ''));
  ownPaths.push(...path.split(PUBLIC_FOLDER).slice(-1));
  return ownPaths.some((ownPath) => {
    const parts = toComparable(ownPath || basename(path)).split('/');
    return parts.every((part) => address.includes(`/${part}`));
  });
}

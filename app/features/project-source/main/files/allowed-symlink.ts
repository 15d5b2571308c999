import { constants, type Stats } from 'node:fs';
import { lstat, open, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import {
  type FileIdentity,
  NO_FOLLOW_FLAGS,
  sameFileIdentity,
} from '../../../../../base/node/file-identity';
import { type AllowedRoot, isDirectoryAllowedByLiveRoot } from './allowed-roots';
import { runInVerifiedFolder } from './verified-folder';

interface VerifiedSymlink {
  /** The link's path, in which only the folders above it are resolved. */
  path: string;
  stat: Stats;
  /** The path that the link points to, as raw bytes, because its encoding is unknown. */
  target: Buffer;
}

const VERIFIED_READLINK_TIMEOUT_MS = 5000;
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

/** Prints the link's device and inode number before and after its target, so that a replaced link is noticed. */
const READ_LINK = `own() { stat -c '%d %i' -- "$1" 2>/dev/null || stat -f '%d %i' -- "$1"; }
[ -L "$0" ] && own "$0" && readlink -n -- "$0" && echo && own "$0"`;

const changed = () => new Error('Symbolic link changed while it was being authorized');

/** Reads a link by its name, from inside the verified folder. Replaced parent folders can't lead it elsewhere. */
export async function readSymlinkFromVerifiedParent(
  parentPath: string,
  entryName: string,
  expectedParent: FileIdentity,
): Promise<{ target: Buffer } & FileIdentity> {
  if (!entryName || entryName === '.' || entryName === '..' || basename(entryName) !== entryName) {
    throw new Error('Symbolic link name must be a single path component');
  }
  const { code, stdout } = await runInVerifiedFolder(
    parentPath,
    expectedParent,
    ['/bin/sh', '-c', READ_LINK, entryName],
    { timeoutMs: VERIFIED_READLINK_TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES },
  );
  const start = stdout.indexOf('\n');
  const end = stdout.lastIndexOf('\n', -2);
  const identity = stdout.subarray(0, start).toString();
  if (code !== 0 || end <= start || stdout.subarray(end + 1, -1).toString() !== identity) {
    throw changed();
  }
  const [dev, ino] = identity.split(' ').map(Number);
  return { target: stdout.subarray(start + 1, end), dev: dev ?? 0, ino: ino ?? 0 };
}

/** Returns where a symbolic link in an allowed root points to, without following the link. */
export async function readAllowedProjectSymlink(
  rawPath: string,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<VerifiedSymlink> {
  const roots = [...allowedRoots];
  if (typeof rawPath !== 'string' || !rawPath.trim()) throw new Error('File path is required');
  const written = resolve(rawPath);
  if (!(await lstat(written)).isSymbolicLink()) throw new Error('Path is not a symbolic link');

  const handle = await open(dirname(written), constants.O_RDONLY | NO_FOLLOW_FLAGS);
  try {
    const opened = await handle.stat();
    if (!opened.isDirectory()) throw new Error('Parent path is not a directory');
    const parent = await realpath(dirname(written));
    if (!sameFileIdentity(await stat(parent), opened)) {
      throw new Error('Parent directory changed while it was being authorized');
    }
    if (!(await isDirectoryAllowedByLiveRoot(parent, roots))) {
      throw new Error('File is outside the registered project roots');
    }
    const name = basename(written);
    const link = await readSymlinkFromVerifiedParent(parent, name, opened);

    const [own, realParent, latest] = await Promise.all([
      lstat(written),
      realpath(dirname(written)),
      handle.stat(),
    ]).catch(() => {
      throw changed();
    });
    const parentStatus = await stat(realParent).catch(() => null);
    const isSame =
      own.isSymbolicLink() &&
      sameFileIdentity(own, link) &&
      realParent === parent &&
      parentStatus !== null &&
      sameFileIdentity(parentStatus, opened) &&
      sameFileIdentity(latest, opened) &&
      (await isDirectoryAllowedByLiveRoot(parent, roots));
    if (!isSame) throw changed();
    return { path: join(parent, name), stat: own, target: link.target };
  } finally {
    await handle.close();
  }
}

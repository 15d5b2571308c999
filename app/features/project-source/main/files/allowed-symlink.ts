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
  /** The path of the symbolic link itself, with all parent folders resolved. */
  path: string;
  stat: Stats;
  /** The path that the link points to, as raw bytes, because its encoding is unknown. */
  target: Buffer;
}

const VERIFIED_READLINK_TIMEOUT_MS = 5000;
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

/**
 * Prints a symbolic link's device and inode numbers, then its target, and then the numbers again. If the numbers
 * differ, the link was replaced in between.
 */
const READ_LINK = `own() { stat -c '%d %i' -- "$1" 2>/dev/null || stat -f '%d %i' -- "$1"; }
[ -L "$0" ] && own "$0" && readlink -n -- "$0" && echo && own "$0"`;

/**
 * Matches the output of `READ_LINK` only if both pairs of device and inode numbers are the same. Otherwise, the link
 * was replaced while it was being read.
 */
const LINK_OUTPUT = /^(?<identity>(?<dev>\d+) (?<ino>\d+))\n(?<target>.*)\n\k<identity>\n$/s;

const changed = () => new Error('Symbolic link changed while it was being authorized');

/** Reads a symbolic link in a verified folder. Fails if another folder has taken the place of the verified one. */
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
  // Decoding as Latin-1 loses no bytes, even if the link's target isn't valid UTF-8.
  const link = code === 0 ? LINK_OUTPUT.exec(stdout.toString('latin1'))?.groups : undefined;
  if (!link) throw changed();
  return {
    target: Buffer.from(link.target ?? '', 'latin1'),
    dev: Number(link.dev),
    ino: Number(link.ino),
  };
}

/** Returns where a symbolic link in an allowed root points to, without following the link. */
export async function readAllowedProjectSymlink(
  rawPath: string,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<VerifiedSymlink> {
  const roots = [...allowedRoots];
  if (typeof rawPath !== 'string' || !rawPath.trim()) throw new Error('File path is required');
  const linkPath = resolve(rawPath);
  const statusBefore = await lstat(linkPath);
  if (!statusBefore.isSymbolicLink()) throw new Error('Path is not a symbolic link');

  const handle = await open(dirname(linkPath), constants.O_RDONLY | NO_FOLLOW_FLAGS);
  try {
    const openedParent = await handle.stat();
    if (!openedParent.isDirectory()) throw new Error('Parent path is not a directory');
    const parent = await realpath(dirname(linkPath));
    if (!sameFileIdentity(await stat(parent), openedParent)) {
      throw new Error('Parent directory changed while it was being authorized');
    }
    const isAllowed = await isDirectoryAllowedByLiveRoot(parent, roots);
    if (!isAllowed) throw new Error('File is outside the registered project roots');
    const name = basename(linkPath);
    const link = await readSymlinkFromVerifiedParent(parent, name, openedParent);

    // Checks everything once more, because the link or its parent folder may have been replaced in the meantime.
    const [linkStatus, currentParent, openParentStatus] = await Promise.all([
      lstat(linkPath),
      realpath(dirname(linkPath)),
      handle.stat(),
    ]).catch(() => {
      throw changed();
    });
    const parentStatus = await stat(currentParent).catch(() => null);
    const isSameLink = linkStatus.isSymbolicLink() && sameFileIdentity(linkStatus, link);
    const isSameParent =
      currentParent === parent &&
      parentStatus !== null &&
      sameFileIdentity(parentStatus, openedParent) &&
      sameFileIdentity(openParentStatus, openedParent);
    if (!isSameLink || !isSameParent) throw changed();
    const isStillAllowed = await isDirectoryAllowedByLiveRoot(parent, roots);
    if (!isStillAllowed) throw changed();
    return { path: join(parent, name), stat: linkStatus, target: link.target };
  } finally {
    await handle.close();
  }
}

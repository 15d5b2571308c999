import { constants, type Stats } from 'node:fs';
import { lstat, open, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { runProgram } from '../../../../../base/node/run-program';
import type { ShellApplication } from '../../../../shell';
import {
  type AllowedRoot,
  type FileIdentity,
  isDirectoryAllowedByLiveRoot,
  OPEN_AS_IT_IS,
  sameFileIdentity,
} from './allowed-roots';

export interface VerifiedSymlink {
  /** The real path of its folder, with its own name. */
  path: string;
  stat: Stats;
  /** As it is on the disk, in whatever encoding. */
  target: Buffer;
}

export type ScriptRuntime = ReturnType<ShellApplication['scriptRuntime']>;

const VERIFIED_READLINK_TIMEOUT_MS = 5000;
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

/**
 * Runs in the link's folder, which it first makes sure of: a name without a path cannot be led
 * elsewhere, whatever happens to the folders above.
 */
const VERIFIED_READLINK_HELPER = `
const { lstatSync, readlinkSync, statSync } = require('node:fs');
const [, name, dev, ino] = process.argv;
try {
  const folder = statSync('.');
  const before = lstatSync(name);
  if (!folder.isDirectory() || String(folder.dev) !== dev || String(folder.ino) !== ino) throw 0;
  if (!before.isSymbolicLink()) throw 0;
  const target = readlinkSync(name, 'buffer').toString('base64');
  const after = lstatSync(name);
  if (!after.isSymbolicLink() || after.dev !== before.dev || after.ino !== before.ino) throw 0;
  console.log(JSON.stringify({ target, dev: String(after.dev), ino: String(after.ino) }));
} catch {
  console.error('Symbolic link identity check failed');
  process.exit(86);
}`;

const digits = z.string().regex(/^\d+$/);
const answerSchema = z.object({ target: z.base64(), dev: digits, ino: digits });

const changed = () => new Error('Symbolic link changed while it was being authorized');

export async function readSymlinkFromVerifiedParent(
  parentPath: string,
  entryName: string,
  expectedParent: FileIdentity,
  { executable, environment }: ScriptRuntime,
): Promise<{ target: Buffer; dev: string; ino: string }> {
  if (!entryName || entryName === '.' || entryName === '..' || basename(entryName) !== entryName) {
    throw new Error('Symbolic link name must be a single path component');
  }
  const { NODE_OPTIONS: _options, NODE_PATH: _path, ...inherited } = process.env;
  const { code, stdout } = await runProgram(
    executable,
    [
      '-e',
      VERIFIED_READLINK_HELPER,
      '--',
      entryName,
      String(expectedParent.dev),
      String(expectedParent.ino),
    ],
    {
      cwd: parentPath,
      env: { ...inherited, ...environment },
      timeoutMs: VERIFIED_READLINK_TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    },
  );
  if (code !== 0) throw changed();
  try {
    const { target, dev, ino } = answerSchema.parse(JSON.parse(stdout.toString()));
    return { target: Buffer.from(target, 'base64'), dev, ino };
  } catch {
    throw changed();
  }
}

/** Where a link in an allowed root leads to; the link itself is never followed. */
export async function readAllowedProjectSymlink(
  rawPath: string,
  allowedRoots: Iterable<AllowedRoot>,
  runtime: ScriptRuntime,
): Promise<VerifiedSymlink> {
  const roots = [...allowedRoots];
  if (typeof rawPath !== 'string' || !rawPath.trim()) throw new Error('File path is required');
  const written = resolve(rawPath);
  if (!(await lstat(written)).isSymbolicLink()) throw new Error('Path is not a symbolic link');

  const handle = await open(dirname(written), constants.O_RDONLY | OPEN_AS_IT_IS);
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
    const link = await readSymlinkFromVerifiedParent(parent, name, opened, runtime);

    const [own, realParent, latest] = await Promise.all([
      lstat(written),
      realpath(dirname(written)),
      handle.stat(),
    ]).catch(() => {
      throw changed();
    });
    const there = await stat(realParent).catch(() => null);
    const isSame =
      own.isSymbolicLink() &&
      String(own.dev) === link.dev &&
      String(own.ino) === link.ino &&
      realParent === parent &&
      there !== null &&
      sameFileIdentity(there, opened) &&
      sameFileIdentity(latest, opened) &&
      (await isDirectoryAllowedByLiveRoot(parent, roots));
    if (!isSame) throw changed();
    return { path: join(parent, name), stat: own, target: link.target };
  } finally {
    await handle.close();
  }
}

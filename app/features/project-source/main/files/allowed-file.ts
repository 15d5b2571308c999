import { constants, type Stats } from 'node:fs';
import { type FileHandle, mkdtemp, open, realpath, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { NO_FOLLOW_FLAGS, sameFileIdentity } from '../../../../../base/node/file-identity';
import { type AllowedRoot, isDirectoryAllowedByLiveRoot } from './allowed-roots';

export const MAX_PREVIEW_BYTES = 100 * 1024 * 1024;
const INCOMPLETE_PREVIEW_READ_CODE = 'ERR_FILE_PREVIEW_INCOMPLETE_READ';
/** The delays before each new attempt after a temporary read error. */
export const PREVIEW_READ_RETRY_DELAYS_MS: readonly number[] = [200, 800];

const TRANSIENT_PREVIEW_READ_CODES = ['ETIMEDOUT', 'EAGAIN', 'EBUSY', INCOMPLETE_PREVIEW_READ_CODE];
const READ_BUFFER_BYTES = 1024 * 1024;
const TEMPORARY_SAVE_PREFIX = '.vostrel-save-';

/** An open file of a trusted project. The caller has to close it. */
export interface AllowedProjectFile {
  /** The path with all symbolic links resolved. */
  path: string;
  stat: Stats;
  handle: FileHandle;
}

interface OpenFileOptions {
  writable?: boolean;
  maxBytes?: number;
}

export const getErrorCode = (error: unknown): string | undefined => {
  const code = (error as NodeJS.ErrnoException | null)?.code;
  return typeof code === 'string' && code ? code.toUpperCase() : undefined;
};
export const isTransientCode = (code: string | undefined): boolean =>
  code !== undefined && TRANSIENT_PREVIEW_READ_CODES.includes(code);

const tooLarge = () => new Error('File is larger than the 100 MB preview limit');
const incompleteRead = (message: string) =>
  Object.assign(new Error(message), { code: INCOMPLETE_PREVIEW_READ_CODE, syscall: 'read' });

/**
 * Opens a file inside the allowed roots. Also checks that the path still leads to the opened file, because someone
 * could replace it meanwhile.
 */
export async function openAllowedProjectFile(
  rawPath: string,
  allowedRoots: Iterable<AllowedRoot>,
  { writable = false, maxBytes = Number.POSITIVE_INFINITY }: OpenFileOptions = {},
): Promise<AllowedProjectFile> {
  if (typeof rawPath !== 'string' || !rawPath.trim()) throw new Error('File path is required');
  const requestedPath = resolve(rawPath);
  const access = writable ? constants.O_RDWR : constants.O_RDONLY;
  const handle = await open(requestedPath, access | NO_FOLLOW_FLAGS);
  try {
    const [opened, path] = await Promise.all([handle.stat(), realpath(requestedPath)]);
    if (!opened.isFile()) {
      const code = opened.isDirectory() ? 'EISDIR' : undefined;
      throw Object.assign(new Error('Path is not a file'), { code });
    }
    if (opened.size > maxBytes) throw tooLarge();
    const changed = () => new Error('File changed while it was being authorized');
    const [statusBefore, isAllowed] = await Promise.all([
      stat(path),
      isDirectoryAllowedByLiveRoot(path, allowedRoots),
    ]);
    if (!sameFileIdentity(statusBefore, opened)) throw changed();
    if (!isAllowed) throw new Error('File is outside the registered project roots');
    const [currentPath, status] = await Promise.all([realpath(requestedPath), stat(path)]);
    if (currentPath !== path || !sameFileIdentity(status, opened)) throw changed();
    if (status.size > maxBytes) throw tooLarge();
    return { path, stat: status, handle };
  } catch (error) {
    await handle.close().catch(() => {});
    throw error;
  }
}

/** Opens a file inside the allowed roots, and closes it after the operation. */
export async function withAllowedProjectFile<Result>(
  rawPath: string,
  allowedRoots: Iterable<AllowedRoot>,
  options: OpenFileOptions,
  operation: (file: AllowedProjectFile) => Promise<Result>,
): Promise<Result> {
  const file = await openAllowedProjectFile(rawPath, allowedRoots, options);
  try {
    return await operation(file);
  } finally {
    const closed = file.handle.close();
    if (options.writable) await closed;
    else closed.catch(() => {});
  }
}

/** Reads the whole file. Throws if its size changes meanwhile, instead of returning a part of it. */
export async function readOpenedFileBytes(
  { handle }: Pick<AllowedProjectFile, 'handle'>,
  maxBytes = MAX_PREVIEW_BYTES,
): Promise<Buffer> {
  const { size: startingSize } = await handle.stat();
  if (startingSize > maxBytes) throw tooLarge();
  const chunks: Buffer[] = [];
  let size = 0;
  for (;;) {
    const length = Math.min(READ_BUFFER_BYTES, maxBytes + 1 - size);
    const chunk = Buffer.allocUnsafe(length);
    const { bytesRead } = await handle.read(chunk, 0, length, size);
    if (bytesRead === 0) break;
    chunks.push(chunk.subarray(0, bytesRead));
    size += bytesRead;
    if (size > maxBytes) throw tooLarge();
  }
  const { size: currentSize } = await handle.stat();
  if (currentSize > maxBytes) throw tooLarge();
  if (currentSize !== size) {
    throw incompleteRead(
      `File read ended early: read ${size} of ${startingSize} bytes (descriptor now reports ${currentSize} bytes)`,
    );
  }
  return Buffer.concat(chunks, size);
}

/** Reads from a file, and tries again if there is no data yet, as can happen on network file systems. */
async function readWithRetry(
  handle: FileHandle,
  buffer: Buffer,
  length: number,
  position: number,
): Promise<number> {
  for (let attempt = 0; ; attempt += 1) {
    const delay = PREVIEW_READ_RETRY_DELAYS_MS[attempt];
    const isLastAttempt = delay === undefined;
    try {
      const { bytesRead } = await handle.read(buffer, 0, length, position);
      if (bytesRead > 0 || isLastAttempt) return bytesRead;
    } catch (error) {
      if (isLastAttempt || !isTransientCode(getErrorCode(error))) throw error;
    }
    await setTimeout(delay);
  }
}

/** Copies `size` bytes. Throws if the source file ends earlier. */
async function copyBytes(from: FileHandle, to: FileHandle, size: number): Promise<void> {
  const buffer = Buffer.allocUnsafe(Math.max(1, Math.min(READ_BUFFER_BYTES, size)));
  let copied = 0;
  while (copied < size) {
    const length = Math.min(buffer.length, size - copied);
    const count = await readWithRetry(from, buffer, length, copied);
    if (count === 0) {
      throw incompleteRead(`File copy ended early: read ${copied} of ${size} bytes`);
    }
    for (let written = 0; written < count; ) {
      const { bytesWritten } = await to.write(buffer, written, count - written, copied + written);
      if (bytesWritten === 0) throw new Error('File copy made no write progress');
      written += bytesWritten;
    }
    copied += count;
  }
}

/** Throws if the destination is the source file itself or a symbolic link. */
async function assertDifferentFile(source: Stats, destination: string): Promise<void> {
  const existingFile = await open(destination, constants.O_WRONLY | NO_FOLLOW_FLAGS).catch(
    (error) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    },
  );
  if (!existingFile) return;
  try {
    const status = await existingFile.stat();
    if (sameFileIdentity(status, source)) throw new Error('Cannot save a file over itself');
  } finally {
    await existingFile.close();
  }
}

/** Copies an opened file to another path. The destination is replaced completely or not at all. */
export async function copyOpenedFileToPath(
  { handle, stat: source }: Pick<AllowedProjectFile, 'handle' | 'stat'>,
  destinationPath: string,
): Promise<void> {
  const destination = resolve(destinationPath);
  await assertDifferentFile(source, destination);
  const folder = await mkdtemp(join(dirname(destination), TEMPORARY_SAVE_PREFIX));
  try {
    const temporaryPath = join(folder, basename(destination) || 'file');
    const copy = await open(temporaryPath, 'wx');
    try {
      await copyBytes(handle, copy, source.size);
      await copy.sync();
    } finally {
      await copy.close();
    }
    await rename(temporaryPath, destination);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

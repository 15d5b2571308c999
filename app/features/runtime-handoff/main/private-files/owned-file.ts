import { constants, type Stats } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { NO_FOLLOW_FLAGS } from '../../../../../base/node/file-identity';
import { readFirstBytes } from '../../../../../base/node/read-first-bytes';
import { throwHandoffError } from '../source/handoff-error';

/** A text that changes whenever a file is written, replaced or moved. */
export type FileVersion = string;

export interface OwnedFileContent {
  bytes: Buffer;
  version: FileVersion;
}

interface ErrorMessages {
  cannotOpen: string;
  hasChanged: string;
}

export const MAX_PROJECT_SECRET_FILE_BYTES = 256 * 1024;

const versionOf = ({ dev, ino, size, mtimeMs, ctimeMs }: Stats): FileVersion =>
  [dev, ino, size, mtimeMs, ctimeMs].join(':');

/** Returns whether the file belongs to the current user. Always true on systems without user IDs. */
export const isOwnedByUser = ({ uid }: Stats): boolean => {
  const user = process.geteuid?.();
  return user === undefined || uid === user;
};

/** Reads a file. Returns null if it doesn't exist, and throws if it is changed or replaced in the meantime. */
export async function readFileAndAssertUnchanged<Value>(
  path: string,
  { cannotOpen, hasChanged }: ErrorMessages,
  readContent: (file: FileHandle, status: Stats) => Promise<Value>,
): Promise<{ value: Value; version: FileVersion } | null> {
  const file = await open(path, constants.O_RDONLY | NO_FOLLOW_FLAGS).catch(
    (error: NodeJS.ErrnoException) =>
      error.code === 'ENOENT' ? null : throwHandoffError(cannotOpen, error),
  );
  if (!file) return null;
  try {
    const before = await file.stat();
    const value = await readContent(file, before);
    const version = versionOf(await file.stat());
    const currentStatus = await lstat(path).catch(() => null);
    if (versionOf(before) !== version || !currentStatus || versionOf(currentStatus) !== version) {
      throwHandoffError(hasChanged);
    }
    return { value, version };
  } finally {
    await file.close();
  }
}

const SECRET: ErrorMessages = {
  cannotOpen: 'Cannot safely open the selected secret file.',
  hasChanged: 'A project secret changed while it was being read. Retry after editing finishes.',
};

/** Reads a small file that belongs to the user and has no other hard links. Returns null if it doesn't exist. */
export async function readOwnedFile(path: string): Promise<OwnedFileContent | null> {
  const read = await readFileAndAssertUnchanged(path, SECRET, async (file, status) => {
    if (!status.isFile() || status.nlink !== 1 || !isOwnedByUser(status)) {
      throwHandoffError('Project secrets must be owned regular files with no hard links.');
    }
    if (status.size > MAX_PROJECT_SECRET_FILE_BYTES) {
      throwHandoffError('Each project secret must be at most 256 KiB.');
    }
    const bytes = await readFirstBytes(file, MAX_PROJECT_SECRET_FILE_BYTES + 1);
    if (bytes.length !== status.size) throwHandoffError(SECRET.hasChanged);
    return bytes;
  });
  return read && { bytes: read.value, version: read.version };
}

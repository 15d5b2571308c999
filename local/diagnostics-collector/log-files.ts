import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';

/** The position up to which each file has been read, by the file's ID. */
export type Positions = Record<string, number>;

export interface LogFile {
  path: string;
  /**
   * The beginning of the file's first log record, such as “[TIME] [launch=ID] [record=1]”. It identifies the file even
   * after the file was renamed.
   */
  id: string;
  size: number;
  modifiedAt: number;
}

const FIRST_RECORD = /^\[[^\]]+\] \[launch=[^\]]+\] \[record=\d+\]/;
const HEAD_BYTES = 160;

/** Reads up to `length` bytes of a file from a position on. Also returns the file's size and modification time. */
async function readAt(path: string, position: number, length: number) {
  const file = await open(path);
  try {
    const { size, mtimeMs } = await file.stat();
    const availableLength = Math.min(length, Math.max(0, size - position));
    const { buffer, bytesRead } = await file.read(
      Buffer.alloc(availableLength),
      0,
      availableLength,
      position,
    );
    return { bytes: buffer.subarray(0, bytesRead), size, modifiedAt: mtimeMs };
  } finally {
    await file.close();
  }
}

/** Reads a part of a file. Returns null if the file is missing, because the oldest files may be deleted at any time. */
const readIfPresent = (path: string, position: number, length: number) =>
  readAt(path, position, length).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });

/** Lists the log files that contain records, with the oldest first. */
export async function listLogFiles(folder: string): Promise<LogFile[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.log'));
  const files = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      const head = await readIfPresent(path, 0, HEAD_BYTES);
      const id = FIRST_RECORD.exec(head?.bytes.toString() ?? '')?.[0];
      return head && id ? [{ path, id, size: head.size, modifiedAt: head.modifiedAt }] : [];
    }),
  );
  return files.flat().sort((one, other) => one.modifiedAt - other.modifiedAt);
}

export const readLogFile = async (
  file: LogFile,
  position: number,
  length: number,
): Promise<Buffer> => (await readIfPresent(file.path, position, length))?.bytes ?? Buffer.alloc(0);

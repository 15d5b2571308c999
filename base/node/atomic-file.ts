import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { link, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/**
 * Flushes a folder to the disk (fsync), so that renames in it survive a power cut. Does nothing on Windows, which
 * doesn't support this for folders.
 */
export const flushFolder = (folder: string): Promise<void> =>
  process.platform === 'win32' ? Promise.resolve() : flush(folder);

/** Returns a suffix for a temporary file that no other write uses. */
export const createTemporarySuffix = (): string =>
  `.tmp-${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;

export const isDraft = (path: string): boolean => /\.tmp-\d+-\d+-[0-9a-f]{12}$/.test(path);

interface AtomicWrite {
  /** The path of the temporary file, which replaces the actual file once it is complete. */
  draft?: string;
  /** Called immediately before the file is replaced. If this throws an error, the file isn't replaced. */
  mayReplace?: () => Promise<void>;
  /** Whether writing fails if the file already exists. */
  isNew?: boolean;
}

/**
 * Replaces a file. After a crash, a power cut or an error such as a full disk, the file has either its old or its new
 * content, never a part of it. The file gets exactly the given mode.
 */
export async function writeFileAtomically(
  path: string,
  content: string | Uint8Array,
  mode: number,
  { draft = path + createTemporarySuffix(), mayReplace, isNew = false }: AtomicWrite = {},
): Promise<void> {
  try {
    const file = await open(draft, 'wx', mode);
    try {
      // Sets the mode explicitly, because the process's umask may have changed it. Ignores the error on file systems
      // that don't support modes.
      await file.chmod(mode).catch(() => {});
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await mayReplace?.();
    if (isNew) {
      await link(draft, path);
      await rm(draft);
    } else {
      await rename(draft, path);
    }
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
  await flushFolder(dirname(path));
}

/**
 * Does the same as `writeFileAtomically`, but blocks the process until the file is on the disk. Use this only for small
 * files that must be on the disk before the process continues.
 */
export function writeFileAtomicallySync(
  path: string,
  content: string | Uint8Array,
  mode: number,
): void {
  const draft = path + createTemporarySuffix();
  try {
    const file = openSync(draft, 'wx', mode);
    try {
      try {
        fchmodSync(file, mode);
      } catch {
        // Some file systems don't support file modes. The file can be written anyway.
      }
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
  if (process.platform === 'win32') return;
  const folder = openSync(dirname(path), 'r');
  try {
    fsyncSync(folder);
  } finally {
    closeSync(folder);
  }
}

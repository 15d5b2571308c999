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

/** Makes renames in the folder survive a power cut; Windows cannot flush a folder. */
export const flushFolder = (folder: string): Promise<void> =>
  process.platform === 'win32' ? Promise.resolve() : flush(folder);

/** For a draft that no other write uses. */
export const draftSuffix = (): string =>
  `.tmp-${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;

export const isDraft = (path: string): boolean => /\.tmp-\d+-\d+-[0-9a-f]{12}$/.test(path);

interface AtomicWrite {
  /** What the file is called until it is whole. */
  draft?: string;
  /** Is asked at the last moment, and can still refuse by an error. */
  mayReplace?: () => Promise<void>;
  /** Fails where there is a file by then. */
  isNew?: boolean;
}

/**
 * Replaces the file as a whole: a crash, a power cut or a full disk leaves the old content or the
 * new one, never a part. The file has exactly the given mode.
 */
export async function writeFileAtomically(
  path: string,
  content: string | Uint8Array,
  mode: number,
  { draft = path + draftSuffix(), mayReplace, isNew = false }: AtomicWrite = {},
): Promise<void> {
  try {
    const file = await open(draft, 'wx', mode);
    try {
      // The process may mask modes, and some file systems know none.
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

/** Writes one of the few small files that have to be there before the next step; it waits for the disk. */
export function writeFileAtomicallySync(
  path: string,
  content: string | Uint8Array,
  mode: number,
): void {
  const draft = path + draftSuffix();
  try {
    const file = openSync(draft, 'wx', mode);
    try {
      try {
        fchmodSync(file, mode);
      } catch {
        // Some file systems know no modes.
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

import { randomBytes } from 'node:crypto';
import { chmod, mkdir, open, rename, rm } from 'node:fs/promises';

const OWNER_ONLY_FOLDER = 0o700;
const OWNER_ONLY_FILE = 0o600;

export async function ensurePrivateDirectory(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  // Some file systems know no modes; the folder is usable all the same.
  await chmod(folder, OWNER_ONLY_FOLDER).catch(() => {});
}

/** Whole or not at all, whatever happens meanwhile, and readable by its owner only. */
export async function writePrivateFileAtomically(path: string, text: string): Promise<void> {
  const suffix = `${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;
  const temporary = `${path}.tmp-${suffix}`;
  try {
    const file = await open(temporary, 'wx', OWNER_ONLY_FILE);
    try {
      await file.writeFile(text, 'utf8');
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, path);
  } catch (error) {
    await removeFileIfPresent(temporary);
    throw error;
  }
  await chmod(path, OWNER_ONLY_FILE).catch(() => {});
}

export async function removeFileIfPresent(path: string): Promise<void> {
  await rm(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
}

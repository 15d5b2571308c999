import { copyFile, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { flushFolder } from './atomic-file';
import { isProcessAlive } from './is-alive';
import { ensurePrivateDirectory, writePrivateFileAtomically } from './private-file';

/** The suffix of the backup file that exists during a write, and that remains if restoring the file fails. */
export const BACKUP_SUFFIX = '.prev';

export interface VerifiedWriteOptions {
  /**
   * Returns whether the content that was read back after writing is correct. By default, it has to equal the written
   * content.
   */
  isWrittenContentValid?: (content: string) => boolean;
  onBackupRestoreFailure?: (error: unknown) => void;
}

/** Removes the temporary files of writes that were interrupted, because they may contain valid secrets. */
export async function removeLeftoverTemporaryFiles(path: string): Promise<void> {
  const folder = dirname(path);
  const prefix = `${basename(path)}.tmp-`;
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter((name) => {
    if (!name.startsWith(prefix)) return false;
    const owner = Number.parseInt(name.slice(prefix.length), 10);
    return owner === process.pid || !isProcessAlive(owner);
  });
  await Promise.all(
    unfinished.map((name) => rm(join(folder, name), { force: true }).catch(() => {})),
  );
}

async function backUp(path: string): Promise<boolean> {
  const backup = path + BACKUP_SUFFIX;
  await rm(backup, { force: true });
  try {
    await copyFile(path, backup);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    await rm(backup, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Writes a private file that can't be recovered if it is lost, such as one with credentials. Reads it back afterwards,
 * and restores the previous file if anything fails.
 */
export async function writeAndVerifyFile(
  path: string,
  content: string,
  {
    isWrittenContentValid = (writtenContent) => writtenContent === content,
    onBackupRestoreFailure = () => {},
  }: VerifiedWriteOptions = {},
): Promise<void> {
  const folder = dirname(path);
  await ensurePrivateDirectory(folder);
  const hasBackup = await backUp(path);
  try {
    await writePrivateFileAtomically(path, content);
    if (!isWrittenContentValid(await readFile(path, 'utf8')))
      throw new Error('readback verification failed');
  } catch (error) {
    try {
      if (hasBackup) await rename(path + BACKUP_SUFFIX, path);
      else await rm(path, { force: true });
      await flushFolder(folder);
    } catch (restoreError) {
      onBackupRestoreFailure(restoreError);
    }
    throw error;
  }
  await removeLeftoverTemporaryFiles(path);
  await rm(path + BACKUP_SUFFIX, { force: true }).catch(() => {});
}

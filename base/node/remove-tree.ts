import { readdir, rm, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { readFileStatus } from './file-status';

const FILES_AT_ONCE = 32;

/**
 * Removes everything in a folder, with a limited number of files at a time. Ignores errors, because
 * `deleteFileOrFolder` tries again at the end and reports them.
 */
async function removeFolderContent(folder: string): Promise<void> {
  const files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      await removeFolderContent(path);
      await rmdir(path).catch(() => {});
    } else {
      files.push(path);
    }
  }
  for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
    await Promise.allSettled(files.slice(start, start + FILES_AT_ONCE).map((path) => unlink(path)));
  }
}

/**
 * Removes a file or a folder, which may be very large. `rm` alone would begin to delete all files at the same time:
 * with 20,000 files, it would block this process for a quarter of a second.
 */
export async function deleteFileOrFolder(path: string, maxRetries = 0): Promise<void> {
  // `readFileStatus` doesn't follow symbolic links, so the content of a linked folder is never deleted.
  const status = await readFileStatus(path);
  if (status?.isDirectory()) await removeFolderContent(path);
  await rm(path, { recursive: true, force: true, maxRetries });
}

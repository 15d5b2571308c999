import { readdir, rm, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { statusOf } from './status-of';

const FILES_AT_ONCE = 32;

/** What can't be removed stays for the last try, which says why. */
async function empty(folder: string): Promise<void> {
  const files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      await empty(path);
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
 * Removes a folder that may be large, or whatever is there. `rm` alone begins with all of its files at once:
 * with 20,000 of them this process would do nothing else for a quarter of a second.
 */
export async function removeTree(path: string, maxRetries = 0): Promise<void> {
  // Where a link leads, nothing is removed.
  const status = await statusOf(path);
  if (status?.isDirectory()) await empty(path);
  await rm(path, { recursive: true, force: true, maxRetries });
}

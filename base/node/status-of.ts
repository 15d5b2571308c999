import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';

/** What is at the path, a link as such; null when there is nothing. */
export async function statusOf(path: string): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

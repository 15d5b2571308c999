import type { PathLike, Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';

const NOTHING_THERE = ['ENOENT', 'ENOTDIR'];

/** What is at the path, a link as such; null when there is nothing, as below what is no folder. */
export async function statusOf(path: PathLike): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if (NOTHING_THERE.includes((error as NodeJS.ErrnoException).code ?? '')) return null;
    throw error;
  }
}

import { type BigIntStats, lstatSync, type PathLike, type Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';

/** There is nothing at a path, and nothing below what is no folder. */
export const isNothingThere = (error: unknown): boolean =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

/** What is at the path, a link as such; null when there is nothing, as below what is no folder. */
export async function statusOf(path: PathLike): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if (isNothingThere(error)) return null;
    throw error;
  }
}

/** As `statusOf`, for one of many: handing each to a thread would take longer than the look itself. */
export function statusAtOnce(path: PathLike): BigIntStats | null {
  try {
    return lstatSync(path, { bigint: true });
  } catch (error) {
    if (isNothingThere(error)) return null;
    throw error;
  }
}

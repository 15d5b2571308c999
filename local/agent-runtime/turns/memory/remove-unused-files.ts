import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { removeFileIfPresent } from '../../../../base/node/private-file';

const DAY_MS = 86_400_000;

/** Removes the files in a folder that haven't changed for the given number of days. */
export async function removeUnusedFiles(folder: string, maxAgeDays: number): Promise<void> {
  const names = await readdir(folder).catch(() => [] as string[]);
  for (const name of names) {
    const path = join(folder, name);
    const file = await stat(path).catch(() => null);
    if (file && Date.now() - file.mtimeMs > maxAgeDays * DAY_MS)
      await removeFileIfPresent(path).catch(() => {});
  }
}

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { removeFileIfPresent } from '../../../../base/node/private-file';

const UNUSED_MS = 90 * 86_400_000;

/** Of a conversation that nobody went on with for so long, the service's own texts have to do. */
export async function forgetUnused(folder: string, now = Date.now()): Promise<void> {
  const names = await readdir(folder).catch(() => [] as string[]);
  for (const name of names) {
    const path = join(folder, name);
    const file = await stat(path).catch(() => null);
    if (file && now - file.mtimeMs > UNUSED_MS) await removeFileIfPresent(path).catch(() => {});
  }
}

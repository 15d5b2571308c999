import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** No change of a branch takes as long, not even one that waits for a slow disk. */
const STALE_MS = 10 * 60_000;

/**
 * Git locks what it changes by a file, which a power cut leaves behind: nothing could be pushed from
 * then on.
 */
export async function removeStaleLocks(repository: string, now = Date.now()): Promise<void> {
  const [top, references] = await Promise.all([
    readdir(repository),
    readdir(join(repository, 'refs'), { recursive: true }),
  ]);
  const files = [...top, ...references.map((name) => join('refs', name))];
  for (const file of files.filter((name) => name.endsWith('.lock'))) {
    const path = join(repository, file);
    const made = await stat(path).catch(() => null);
    if (made && now - made.mtimeMs > STALE_MS) await rm(path, { force: true });
  }
}

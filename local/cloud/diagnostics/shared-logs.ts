import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writePrivateFileAtomically } from '../../../base/node/private-file';

const DAY_MS = 24 * 60 * 60 * 1000;
const KEPT_MS = 30 * DAY_MS;
const BATCH_NAME = /^[0-9a-f]{64}\.otlp$/;

/** Stores each received batch of logs in a folder for 30 days. */
export function createDiagnosticLogStore(logFolder: string, now: () => number) {
  const makeFolder = () => mkdir(logFolder, { recursive: true, mode: 0o700 });

  async function removeOldLogs(): Promise<void> {
    await makeFolder();
    const names = await readdir(logFolder);
    for (const name of names.filter((name) => BATCH_NAME.test(name))) {
      const path = join(logFolder, name);
      const { mtimeMs } = await stat(path);
      if (mtimeMs < now() - KEPT_MS) await rm(path);
    }
  }
  const tryRemoveOldLogs = () =>
    removeOldLogs().catch((error) =>
      console.warn('[cloud] Old logs in the diagnostics folder could not be removed:', error),
    );
  void tryRemoveOldLogs();
  const timer = setInterval(tryRemoveOldLogs, DAY_MS).unref();

  return {
    /** Stores a batch under a name derived from its content, so that a repeated batch is stored only once. */
    async saveBatch(batch: Uint8Array): Promise<void> {
      const path = join(logFolder, `${createHash('sha256').update(batch).digest('hex')}.otlp`);
      if (existsSync(path)) return;
      await makeFolder();
      await writePrivateFileAtomically(path, batch);
    },
    close: () => clearInterval(timer),
  };
}

import { readFileSync } from 'node:fs';
import { appendFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { RunLog } from './run-log';

/**
 * The path of the log file. It is in the `.git` folder, so that the app doesn't find it, and visitors can't read it.
 */
const FILE = '.git/app-output.log';
/** The maximum number of characters in a log file. If the file gets longer, only the latest output is kept. */
const MAX_FILE_LENGTH = 4 * 1024 * 1024;

/**
 * Stores the output of live apps in files, so that it survives crashes and restarts. Each file is deleted with its
 * version.
 */
export function createAppOutputStore(getVersionFolder: (id: string) => string) {
  const logs = new Map<string, RunLog>();

  function open(id: string): RunLog {
    const file = join(getVersionFolder(id), FILE);
    let fileLength = 0;
    let pendingWrites = Promise.resolve();

    async function writeToFile(text: string): Promise<void> {
      fileLength += text.length;
      if (fileLength < MAX_FILE_LENGTH) {
        await appendFile(file, text, { mode: 0o600 });
        return;
      }
      // The log file would become too long. Replaces its content with the log in memory, which contains only the latest
      // output.
      fileLength = 0;
      await writeFile(file, log.text, { mode: 0o600 });
    }

    const log = new RunLog((text) => {
      pendingWrites = pendingWrites.then(() => writeToFile(text)).catch(() => {});
    });
    try {
      log.resume(readFileSync(file, 'utf8'));
    } catch {}
    return log;
  }

  return {
    of(id: string): RunLog {
      const log = logs.get(id) ?? open(id);
      logs.set(id, log);
      return log;
    },
    forget: (id: string) => void logs.delete(id),
  };
}

export type AppOutputStore = ReturnType<typeof createAppOutputStore>;

import { readFileSync } from 'node:fs';
import { appendFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { RunLog } from './run-log';

/** Beside the history, where neither the app nor its visitors meet it. */
const FILE = '.git/app-output.log';
/** The file is written anew then. */
const LONGEST_FILE = 4 * 1024 * 1024;

/** What live apps print. It outlives their programs and this service, and goes with the version. */
export function createAppOutput(folderOf: (id: string) => string) {
  const logs = new Map<string, RunLog>();

  function open(id: string): RunLog {
    const file = join(folderOf(id), FILE);
    let size = 0;
    let written = Promise.resolve();
    const log = new RunLog((text) => {
      written = written
        .then(() => {
          size += text.length;
          if (size < LONGEST_FILE) return appendFile(file, text, { mode: 0o600 });
          size = 0;
          return writeFile(file, log.text, { mode: 0o600 });
        })
        // The version may have gone, and a full disk must not end the app.
        .catch(() => {});
    });
    try {
      log.resume(readFileSync(file, 'utf8'));
    } catch {
      // It has printed nothing yet.
    }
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

export type AppOutput = ReturnType<typeof createAppOutput>;

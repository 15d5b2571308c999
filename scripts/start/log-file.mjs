// The log files of processes that may run longer than the terminal from which they were started.
import { fstatSync, ftruncateSync, mkdirSync, openSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const LARGEST_LOG = 4 * 1024 * 1024;

export const getXdgStateFolder = (programName) =>
  join(process.env.XDG_STATE_HOME || join(homedir(), '.local', 'state'), programName);

/** Opens a log file for appending, and creates it if necessary. Empties a file that has become too large. */
export function openLogFile(folder, name) {
  const path = join(folder, name);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // Appends to the file, because another process may still be writing to it.
    const file = openSync(path, 'a', 0o600);
    if (fstatSync(file).size > LARGEST_LOG) ftruncateSync(file);
    return { path, file };
  } catch (error) {
    throw new Error(
      `Vostrel can’t write to ${path} (${error.code}). Make it writable, or set HOME to another folder, then start Vostrel again.`,
      { cause: error },
    );
  }
}

import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isThere } from '../is-there';

/** A project as it lies in a folder, or in a commit. */
export interface ProjectFiles {
  has(path: string): Promise<boolean>;
  /** Null for a file that is not there, or can't be read. */
  read(path: string): Promise<string | null>;
  /** What lies in a folder; nothing where there is none. */
  names(folder: string): Promise<string[]>;
}

export const filesIn = (folder: string): ProjectFiles => ({
  has: (path) => isThere(join(folder, path)),
  read: (path) => readFile(join(folder, path), 'utf8').catch(() => null),
  names: (path) => readdir(join(folder, path)).catch(() => []),
});

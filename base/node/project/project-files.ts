import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathExists } from '../path-exists';

/** Gives access to the files of a project, in a folder or in a commit. */
export interface ProjectFiles {
  has(path: string): Promise<boolean>;
  /** Returns the text of a file, or null if it doesn't exist or can't be read. */
  read(path: string): Promise<string | null>;
  /** Returns the names of all files and folders in a folder, or an empty list if it doesn't exist. */
  names(folder: string): Promise<string[]>;
}

export const getProjectFiles = (folder: string): ProjectFiles => ({
  has: (path) => pathExists(join(folder, path)),
  read: (path) => readFile(join(folder, path), 'utf8').catch(() => null),
  names: (path) => readdir(join(folder, path)).catch(() => []),
});

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Reads a script that the shell adds to pages. The source of each script is `app/shell/page/<name>.ts`. */
export type ReadPageScript = (name: string) => Promise<string>;

/**
 * Creates a function that reads page scripts from the folder "page" next to the main script, where the build puts them.
 */
export const createPageScriptReader =
  (scriptFolder: string): ReadPageScript =>
  (name) =>
    readFile(join(scriptFolder, 'page', `${name}.js`), 'utf8');

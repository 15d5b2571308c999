import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Reads a script that the shell itself puts into pages, `app/shell/page/<name>.ts`. */
export type ReadPageScript = (name: string) => Promise<string>;

/** They are built into the folder "page" beside the main script. */
export const pageScriptsBeside =
  (scriptFolder: string): ReadPageScript =>
  (name) =>
    readFile(join(scriptFolder, 'page', `${name}.js`), 'utf8');

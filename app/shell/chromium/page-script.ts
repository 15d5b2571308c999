import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';

/**
 * A script that the shell itself puts into pages: `app/shell/page/<name>.ts`, built into the folder
 * "page" beside the main script.
 */
export function readPageScript(name: string): Promise<string> {
  return readFile(fileURLToPath(new URL(`./page/${name}.js`, import.meta.url)), 'utf8');
}

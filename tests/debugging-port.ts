import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Returns the path of the file in which the window's browser stores its debugging port. */
export const debuggingPortFile = (userDataFolder: string): string =>
  join(userDataFolder, 'window', 'DevToolsActivePort');

/**
 * Returns the debugging port of the window's browser. Throws an error if the browser hasn't written the port to the
 * file yet, which may still be the case while the window's page is loading.
 */
export async function readDebuggingPort(userDataFolder: string): Promise<string> {
  const [, port] = /^(\d+)\n/.exec(await readFile(debuggingPortFile(userDataFolder), 'utf8')) ?? [];
  if (!port) throw new Error('The window has no debugging port yet.');
  return port;
}

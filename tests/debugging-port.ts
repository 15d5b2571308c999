import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Returns the path of the file in which the window's browser stores its debugging port. */
export const debuggingPortFile = (userDataFolder: string): string =>
  join(userDataFolder, 'window', 'DevToolsActivePort');

/**
 * Throws an error if the file doesn't contain the port yet. The browser only writes it while the window's page is
 * already loading.
 */
export async function readDebuggingPort(userDataFolder: string): Promise<string> {
  const [, port] = /^(\d+)\n/.exec(await readFile(debuggingPortFile(userDataFolder), 'utf8')) ?? [];
  if (!port) throw new Error('The window has no debugging port yet.');
  return port;
}

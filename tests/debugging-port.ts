import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Where a window's browser says through which port it can be driven. */
export const debuggingPortFile = (userDataFolder: string): string =>
  join(userDataFolder, 'window', 'DevToolsActivePort');

/** Fails while there is none: the browser opens it beside the window's page, not before it. */
export async function readDebuggingPort(userDataFolder: string): Promise<string> {
  const [, port] = /^(\d+)\n/.exec(await readFile(debuggingPortFile(userDataFolder), 'utf8')) ?? [];
  if (!port) throw new Error('The window has no debugging port yet.');
  return port;
}

import { access, constants } from 'node:fs/promises';
import { delimiter, isAbsolute, join } from 'node:path';
import { succeeds } from '../common/succeeds';

/** The environment variable with the path of the browser, for when it isn't found automatically. */
export const BROWSER_SETTING = 'VOSTREL_CHROMIUM';

/** The first browser version that supports everything that the desktop shell needs. */
const OLDEST_VERSION = 140;

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];
const MAC_PATHS = [
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
];

const HOW_TO =
  `Install Chromium ${OLDEST_VERSION} or newer. On Debian and Ubuntu, run "apt install chromium". ` +
  `If Chromium is already installed, set ${BROWSER_SETTING} to its path.`;

async function isExecutable(path: string): Promise<boolean> {
  return succeeds(access(path, constants.X_OK));
}

async function firstExecutable(paths: string[]): Promise<string | null> {
  const areExecutable = await Promise.all(paths.map(isExecutable));
  return paths[areExecutable.indexOf(true)] ?? null;
}

/**
 * Returns the path of a browser that can show the application's windows. If there is none, throws an error that
 * explains what to install.
 */
export async function findBrowser(env: NodeJS.ProcessEnv = process.env): Promise<string> {
  const chosen = env[BROWSER_SETTING];
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute);
  const findInPath = (name: string) => firstExecutable(folders.map((folder) => join(folder, name)));

  if (chosen) {
    const path = await (isAbsolute(chosen) ? firstExecutable([chosen]) : findInPath(chosen));
    if (!path) throw new Error(`No browser was found at "${chosen}". ${HOW_TO}`);
    return path;
  }
  for (const name of NAMES) {
    const path = await findInPath(name);
    if (path) return path;
  }
  const path = process.platform === 'darwin' ? await firstExecutable(MAC_PATHS) : null;
  if (!path) throw new Error(`No browser was found that can show Vostrel’s window. ${HOW_TO}`);
  return path;
}

/**
 * Throws an error if the browser is too old. `reportedVersion` is the version that the running browser reports:
 * starting the browser's program only to ask for its version would delay every start.
 */
export function assertBrowserVersionIsSupported(reportedVersion: string): void {
  const version = Number(/\/(\d+)\./.exec(reportedVersion)?.[1] ?? 0);
  if (version < OLDEST_VERSION) {
    throw new Error(`The browser is too old ("${reportedVersion}"). ${HOW_TO}`);
  }
}

import { type ChromiumShellOptions, startChromium } from './chromium/start-chromium';

/** The environment variable in which tests specify the port to control the window through. */
const DEBUGGING_PORT = 'VOSTREL_TEST_DEBUGGING_PORT';

/**
 * Starts the browser for the application's windows. `createChromiumShell` creates the desktop shell from the
 * result.
 */
export function startDesktopShell(options: ChromiumShellOptions) {
  const port = process.env[DEBUGGING_PORT];
  return startChromium({ ...options, ...(port && { debuggingPort: Number(port) }) });
}

import { type ChromiumShellOptions, startChromium } from './chromium/start-chromium';

/** The environment variable with the port through which tests control the window. */
const DEBUGGING_PORT = 'VOSTREL_TEST_DEBUGGING_PORT';

/**
 * Starts the browser for the application's windows. `createChromiumShell` creates the desktop shell from the
 * result.
 */
export function startDesktopShell(options: ChromiumShellOptions) {
  const port = process.env[DEBUGGING_PORT];
  return startChromium({ ...options, ...(port && { debuggingPort: Number(port) }) });
}

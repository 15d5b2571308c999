import { type ChromiumShellOptions, startChromium } from './chromium/start-chromium';

/** Set by tests alone, which drive the window through this port. */
const DEBUGGING_PORT = 'VOSTREL_TEST_DEBUGGING_PORT';

/** The beginning of the shell that the application runs on; `createChromiumShell` makes it whole. */
export function startDesktopShell(options: ChromiumShellOptions) {
  const port = process.env[DEBUGGING_PORT];
  return startChromium({ ...options, ...(port && { debuggingPort: Number(port) }) });
}

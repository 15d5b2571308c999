import type { ApplicationFacts } from './chromium/application';
import { createChromiumShell } from './chromium/create-chromium-shell';
import type { DesktopShell } from './index';

/** Set by tests alone, which drive the window through this port. */
const DEBUGGING_PORT = 'VOSTREL_TEST_DEBUGGING_PORT';

/** The shell that the application runs on. */
export function createDesktopShell(facts: ApplicationFacts): DesktopShell {
  const port = process.env[DEBUGGING_PORT];
  return createChromiumShell({ ...facts, ...(port && { debuggingPort: Number(port) }) });
}

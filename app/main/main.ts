/** The entry script of the main process. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getErrorMessage } from '../../base/common/message-of';
import { preventCrashWhenStandardOutputCloses } from '../../base/node/ignore-closed-output';
import { runChildProcessesThroughLauncher } from '../../base/node/program-launcher';
import { blockOtherUsersFromNodeServers } from '../../base/node/visitor-guard';
import { startDesktopShell } from '../shell/start-desktop-shell';
import { startApplication } from './start-application';

preventCrashWhenStandardOutputCloses();

const scriptFolder = import.meta.dirname;
runChildProcessesThroughLauncher(join(scriptFolder, 'program-launcher.js'));
blockOtherUsersFromNodeServers(join(scriptFolder, 'visitor-guard.cjs'));
const applicationFolder = dirname(dirname(dirname(scriptFolder)));
const { version } = JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8')) as {
  version: string;
};

// Unhandled rejections are printed with the original `console.error`. The diagnostics later replace this function to
// record its output, and would otherwise record each rejection twice.
const { error: print } = console;
// Without a listener, an unhandled rejection would end the application.
process.on('unhandledRejection', (reason) => {
  print('[main] Unhandled promise rejection:', reason);
});

const shellStart = startDesktopShell({
  isPackaged: false,
  version,
  scriptFolder,
  applicationFolder,
  resourcesFolder: join(applicationFolder, 'build'),
  failurePage: async (reason) =>
    (await import('./window/start-failure-page')).createStartFailurePage(reason),
});

async function start(): Promise<void> {
  const application = await startApplication(shellStart, scriptFolder);
  if (!application) return;
  const { createChromiumShell, runApplication } = await import('./loaded-during-browser-start');
  await runApplication(createChromiumShell(shellStart), application);
}

start().catch((error: unknown) => {
  // Logs the error only if it is a bug. Expected problems, such as a missing browser, are thrown as plain `Error`
  // objects, not as a subclass, and the user sees their message.
  const isPlain = error instanceof Error && error.constructor === Error;
  if (!isPlain) console.error(error);
  shellStart.application.fail(getErrorMessage(error));
});

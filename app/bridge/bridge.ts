/**
 * Creates `window.DesktopBridge`, through which the page communicates with the main process. This script runs in the
 * window's top document before the page's own scripts, and is the only one that can access the IPC channels directly.
 */
import { getMainProcessConnection } from '../shell/page/transport';
import { buildDesktopBridge } from './desktop-bridge';
import { reportPageErrorsAndLongTasks } from './page-diagnostics';
import { enableRestartButton } from './restart-button';

/** Returns the name of the operating system that Node.js uses in `process.platform`, for example "darwin". */
function readPlatform({ platform }: Navigator): string {
  if (platform.startsWith('Mac')) return 'darwin';
  return platform.startsWith('Win') ? 'win32' : 'linux';
}

const endpoint = getMainProcessConnection();
reportPageErrorsAndLongTasks(endpoint, window);
Object.defineProperty(window, 'DesktopBridge', {
  value: buildDesktopBridge(endpoint, readPlatform(navigator)),
  enumerable: true,
});
enableRestartButton(endpoint, document);

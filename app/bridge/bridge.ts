/**
 * Creates `window.DesktopBridge`, through which the page uses the main process. This script runs in the window's
 * top document before the page's own scripts, and is the only one with direct access to the channels.
 */
import { getWindowPageConnection } from '../shell/page/transport';
import { buildDesktopBridge } from './desktop-bridge';
import { forwardPageDiagnostics } from './page-diagnostics';
import { enableRestartButton } from './restart-button';

/** Returns the operating system by its name in Node.js (`process.platform`). */
function readPlatform({ platform }: Navigator): string {
  if (platform.startsWith('Mac')) return 'darwin';
  return platform.startsWith('Win') ? 'win32' : 'linux';
}

const endpoint = getWindowPageConnection();
forwardPageDiagnostics(endpoint, window);
Object.defineProperty(window, 'DesktopBridge', {
  value: buildDesktopBridge(endpoint, readPlatform(navigator)),
  enumerable: true,
});
enableRestartButton(endpoint, document);

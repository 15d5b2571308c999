/** Runs in the window's top document before the page's own scripts, and alone holds the channels. */
import { connectToMainProcess } from '../shell/page/transport';
import { buildDesktopBridge } from './desktop-bridge';
import { forwardPageDiagnostics } from './page-diagnostics';
import { armRestartButton } from './restart-button';

/** The operating system, by the names that the main process uses. */
function readPlatform({ platform }: Navigator): string {
  if (platform.startsWith('Mac')) return 'darwin';
  return platform.startsWith('Win') ? 'win32' : 'linux';
}

const endpoint = connectToMainProcess();
forwardPageDiagnostics(endpoint, window);
Object.defineProperty(window, 'DesktopBridge', {
  value: buildDesktopBridge(endpoint, readPlatform(navigator)),
  enumerable: true,
});
armRestartButton(endpoint, document);

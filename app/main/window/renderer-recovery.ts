import type { ShellWindow } from '../../shell';
import { RENDERER_RECOVERY_URL } from './recovery-page';

/** The error code of a load that was replaced by another navigation, which isn't a failure. */
const LOAD_ABORTED = -3;

/**
 * Shows a page with a restart button if the interface has crashed or can't be loaded. Does so only once for each
 * window.
 */
export function setupRendererRecovery(window: ShellWindow): void {
  let hasRecovered = false;
  const recover = () => {
    if (hasRecovered || window.isDestroyed()) return;
    hasRecovered = true;
    window.contents.load(RENDERER_RECOVERY_URL).catch((error) => {
      console.error('Failed to display renderer recovery', error);
    });
  };
  window.contents.on('process-gone', ({ reason }) => {
    if (reason !== 'clean-exit') recover();
  });
  window.contents.on('load-failed', ({ isMainFrame, code }) => {
    if (isMainFrame && code !== LOAD_ABORTED) recover();
  });
}

import type { ShellWindow } from '../../shell';
import { RENDERER_RECOVERY_URL } from './recovery-page';

/** Another navigation took the load's place: nothing is wrong. */
const LOAD_ABORTED = -3;

/** Shows a way out when the interface has died or cannot be loaded, once for each window. */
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

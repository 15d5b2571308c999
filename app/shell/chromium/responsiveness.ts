import type { ProtocolSession } from '../../../base/node/browser-session';
import type { Unsubscribe } from '../events';

const CHECK_INTERVAL_MS = 15_000;
export const RESPONSE_TIMEOUT_MS = 30_000;

/** Calls `onUnresponsive` whenever a page stops responding, for example because a script runs in an endless loop. */
export function watchResponsiveness(
  session: Pick<ProtocolSession, 'send' | 'on'>,
  onUnresponsive: () => void,
): Unsubscribe {
  let timeout: NodeJS.Timeout | undefined;
  // Whether the page shows a dialog. It can't respond during that time.
  let isDialogOpen = false;
  const subscriptions = [
    session.on('Page.javascriptDialogOpening', () => {
      isDialogOpen = true;
      clearTimeout(timeout);
    }),
    session.on('Page.javascriptDialogClosed', () => {
      isDialogOpen = false;
    }),
  ];
  let isCheckPending = false;
  const interval = setInterval(() => {
    if (isCheckPending || isDialogOpen) return;
    isCheckPending = true;
    timeout = setTimeout(onUnresponsive, RESPONSE_TIMEOUT_MS).unref();
    session
      .send('Runtime.evaluate', { expression: '0' })
      .catch(() => {})
      .finally(() => {
        isCheckPending = false;
        clearTimeout(timeout);
      });
  }, CHECK_INTERVAL_MS).unref();
  return () => {
    clearInterval(interval);
    clearTimeout(timeout);
    for (const end of subscriptions) end();
  };
}

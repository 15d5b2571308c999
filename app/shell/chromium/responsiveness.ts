import type { ProtocolSession } from '../../../base/node/browser-session';
import type { Unsubscribe } from '../events';

const QUESTION_EVERY_MS = 15_000;
export const PATIENCE_MS = 30_000;

/** Tells, once each time, when a page's script holds everything up. */
export function watchResponsiveness(
  session: Pick<ProtocolSession, 'send' | 'on'>,
  onSilence: () => void,
): Unsubscribe {
  let alarm: NodeJS.Timeout | undefined;
  // A page that shows a dialog waits for its user.
  let isAsking = false;
  const subscriptions = [
    session.on('Page.javascriptDialogOpening', () => {
      isAsking = true;
      clearTimeout(alarm);
    }),
    session.on('Page.javascriptDialogClosed', () => {
      isAsking = false;
    }),
  ];
  let isWaiting = false;
  const questions = setInterval(() => {
    if (isWaiting || isAsking) return;
    isWaiting = true;
    alarm = setTimeout(onSilence, PATIENCE_MS).unref();
    session
      .send('Runtime.evaluate', { expression: '0' })
      .catch(() => {})
      .finally(() => {
        isWaiting = false;
        clearTimeout(alarm);
      });
  }, QUESTION_EVERY_MS).unref();
  return () => {
    clearInterval(questions);
    clearTimeout(alarm);
    for (const end of subscriptions) end();
  };
}

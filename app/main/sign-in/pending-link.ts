import type { EventChannel } from '../../shared/channels/channel';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

export interface PendingLink<Link> {
  /** Keeps the link until the window has taken it, and tells the window as soon as it can hear. */
  deliver(link: Link): void;
  /** The waiting link, once; null when the window expects another than the one that waits. */
  consume(isExpected: (link: Link) => boolean): Link | null;
  forget(): void;
}

/** What the log says of a link's way to the window. */
export type PendingLinkLog = Record<'noWindow' | 'noPage' | 'queued' | 'delivered', string>;

/** One link of a kind that came from outside; a newer one takes the place of the older. */
export function createPendingLink<Link>(
  getMainWindow: WindowGetter,
  channel: EventChannel<[payload: Link]>,
  log?: PendingLinkLog,
): PendingLink<Link> {
  let pending: Link | null = null;
  let stopWaitingForLoad: (() => void) | null = null;

  const endWait = () => {
    stopWaitingForLoad?.();
    stopWaitingForLoad = null;
  };
  const note = (step: keyof PendingLinkLog) => {
    if (log) console.info(log[step]);
  };
  const flush = () => {
    const window = getMainWindow();
    if (pending === null) return;
    if (!window || window.isDestroyed()) return note('noWindow');
    if (!window.contents.isLoadingMainFrame()) {
      return note(sendToRenderer(window, channel, pending) ? 'delivered' : 'noPage');
    }
    note('queued');
    stopWaitingForLoad ??= window.contents.on('load-finished', () => {
      endWait();
      flush();
    });
  };

  return {
    deliver(link) {
      pending = link;
      flush();
    },
    consume(isExpected) {
      const link = pending;
      if (link === null || !isExpected(link)) return null;
      pending = null;
      return link;
    },
    forget() {
      pending = null;
      endWait();
    },
  };
}

import type { EventChannel } from '../../shared/channels/channel';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

export interface DeepLinkDelivery<DeepLink> {
  /** Keeps the link until the window has taken it, and notifies the window as soon as it has loaded. */
  deliver(link: DeepLink): void;
  /** Returns the waiting link and forgets it. Returns null if there is none, or if it isn't the expected one. */
  consume(isExpected: (link: DeepLink) => boolean): DeepLink | null;
  forget(): void;
}

/** The messages that are logged while a link is being delivered to the window. */
export type DeepLinkDeliveryLog = Record<'noWindow' | 'noPage' | 'queued' | 'delivered', string>;

/** Keeps the latest link until the window has read it. There is a separate instance for each kind of link. */
export function createDeepLinkDelivery<DeepLink>(
  getMainWindow: WindowGetter,
  channel: EventChannel<[payload: DeepLink]>,
  log?: DeepLinkDeliveryLog,
): DeepLinkDelivery<DeepLink> {
  let pending: DeepLink | null = null;
  let stopWaitingForLoad: (() => void) | null = null;

  const endWait = () => {
    stopWaitingForLoad?.();
    stopWaitingForLoad = null;
  };
  const logStep = (step: keyof DeepLinkDeliveryLog) => {
    if (log) console.info(log[step]);
  };
  const flush = () => {
    const window = getMainWindow();
    if (pending === null) return;
    if (!window || window.isDestroyed()) return logStep('noWindow');
    if (!window.contents.isLoadingMainFrame()) {
      return logStep(sendToRenderer(window, channel, pending) ? 'delivered' : 'noPage');
    }
    logStep('queued');
    // Doesn't wait for `load-finished`, because the page still counts as loading at that moment.
    stopWaitingForLoad ??= window.contents.on('loading-stopped', () => {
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

import { type WillClose, windowClosingChannels } from '../shared/channels/window-closing';
import { type BridgeEndpoint, sendRequest, subscribeToEvent, type Unsubscribe } from './endpoint';

type BeforeCloseCallback = (isCertain: WillClose) => unknown;

/**
 * Returns a function that adds callbacks to call before the window closes, for example to save drafts. The main process
 * waits for them, but only for a limited time.
 */
export function createBeforeCloseSubscriber(
  endpoint: BridgeEndpoint,
): (callback: BeforeCloseCallback) => Unsubscribe {
  const callbacks = new Set<BeforeCloseCallback>();
  subscribeToEvent(endpoint, windowClosingChannels.onClosing, async (isCertain) => {
    await Promise.allSettled([...callbacks].map(async (callback) => callback(isCertain)));
    await sendRequest(endpoint, windowClosingChannels.ready, isCertain);
  });
  return (callback) => {
    callbacks.add(callback);
    return () => callbacks.delete(callback);
  };
}

import { type WillClose, windowClosingChannels } from '../shared/channels/window-closing';
import { type BridgeEndpoint, sendRequest, subscribeToEvent, type Unsubscribe } from './endpoint';

type BeforeWindowCloseCallback = (isCertain: WillClose) => unknown;

/**
 * Returns a function that adds callbacks to call before the window closes, for example to save drafts. The main process
 * waits for them, but only for a limited time.
 */
export function createBeforeWindowCloseSubscriber(
  endpoint: BridgeEndpoint,
): (callback: BeforeWindowCloseCallback) => Unsubscribe {
  const callbacks = new Set<BeforeWindowCloseCallback>();
  subscribeToEvent(endpoint, windowClosingChannels.onClosing, async (isCertain) => {
    await Promise.allSettled([...callbacks].map(async (callback) => callback(isCertain)));
    await sendRequest(endpoint, windowClosingChannels.ready, isCertain);
  });
  return (callback) => {
    callbacks.add(callback);
    return () => callbacks.delete(callback);
  };
}

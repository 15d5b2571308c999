import { farewellChannels, type IsCertain } from '../shared/channels/farewell';
import { ask, type BridgeEndpoint, listen, type Unsubscribe } from './endpoint';

type BeforeCloseCallback = (isCertain: IsCertain) => unknown;

/**
 * Returns a function that registers callbacks for the moment before the window closes, for example to save
 * drafts. The main process waits for all callbacks to finish, but only for a limited time.
 */
export function buildFarewell(
  endpoint: BridgeEndpoint,
): (callback: BeforeCloseCallback) => Unsubscribe {
  const callbacks = new Set<BeforeCloseCallback>();
  listen(endpoint, farewellChannels.onFarewell, async (isCertain) => {
    await Promise.allSettled([...callbacks].map(async (callback) => callback(isCertain)));
    await ask(endpoint, farewellChannels.ready, isCertain);
  });
  return (callback) => {
    callbacks.add(callback);
    return () => callbacks.delete(callback);
  };
}

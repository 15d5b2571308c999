import { farewellChannels, type IsCertain } from '../shared/channels/farewell';
import { ask, type BridgeEndpoint, listen, type Unsubscribe } from './endpoint';

type Ending = (isCertain: IsCertain) => unknown;

/**
 * What the page has begun and ends before its window goes. The main process waits for all of it, a
 * moment at most; a page with nothing to end lets it go at once.
 */
export function buildFarewell(endpoint: BridgeEndpoint): (end: Ending) => Unsubscribe {
  const endings = new Set<Ending>();
  listen(endpoint, farewellChannels.onFarewell, async (isCertain) => {
    await Promise.allSettled([...endings].map(async (end) => end(isCertain)));
    await ask(endpoint, farewellChannels.ready, isCertain);
  });
  return (end) => {
    endings.add(end);
    return () => endings.delete(end);
  };
}

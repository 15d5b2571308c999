import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents } from '../../../../shell';

interface NetworkTracker {
  /** The requests of the page that are under way. */
  inFlight: ReadonlySet<string>;
  /** Now, for good, once the page can no longer be heard. */
  lastActivityAt(): number;
  dispose(): void;
}

/** Null where somebody else listens to the page. */
export async function startNetworkTracker({
  debugger: link,
}: GuestContents): Promise<NetworkTracker | null> {
  if (link.isAttached()) return null;
  const inFlight = new Set<string>();
  let lastActivityAt = Date.now();
  let isLost = false;
  const subscriptions = new CleanUps();
  subscriptions.add(
    link.on('message', (method, { requestId, loaderId }) => {
      if (typeof requestId !== 'string') return;
      lastActivityAt = Date.now();
      // Only a worker itself hears that its script has come, which belongs to no document.
      const isHeard = loaderId !== '';
      if (method === 'Network.requestWillBeSent' && isHeard) inFlight.add(requestId);
      if (method === 'Network.loadingFinished' || method === 'Network.loadingFailed') {
        inFlight.delete(requestId);
      }
    }),
    link.on('detached', () => {
      isLost = true;
    }),
  );
  const dispose = () => {
    subscriptions.run();
    link.detach();
  };
  try {
    await link.attach();
    await link.send('Network.enable');
  } catch {
    dispose();
    return null;
  }
  return { inFlight, lastActivityAt: () => (isLost ? Date.now() : lastActivityAt), dispose };
}

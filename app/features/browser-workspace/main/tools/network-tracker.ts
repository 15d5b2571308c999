import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents } from '../../../../shell';

interface NetworkTracker {
  /** The IDs of requests that haven't finished yet. */
  inFlight: ReadonlySet<string>;
  /**
   * Returns the time of the last network activity. If the debugger is disconnected, returns the current time, so that
   * the network never counts as idle.
   */
  lastActivityAt(): number;
  dispose(): void;
}

/**
 * Records the network requests of a page with its debugger. Returns null if the page already has a debugging session.
 */
export async function startNetworkTracker({
  debugger: session,
}: GuestContents): Promise<NetworkTracker | null> {
  if (session.isAttached()) return null;
  const inFlight = new Set<string>();
  let lastActivityAt = Date.now();
  let isLost = false;
  const subscriptions = new CleanUps();
  subscriptions.add(
    session.on('message', (method, { requestId, loaderId }) => {
      if (typeof requestId !== 'string') return;
      lastActivityAt = Date.now();
      // Requests without a loader ID come from web workers. Ignore them, because the debugger never reports that they
      // have finished.
      const hasDocument = loaderId !== '';
      if (method === 'Network.requestWillBeSent' && hasDocument) inFlight.add(requestId);
      if (method === 'Network.loadingFinished' || method === 'Network.loadingFailed') {
        inFlight.delete(requestId);
      }
    }),
    session.on('detached', () => {
      isLost = true;
    }),
  );
  const dispose = () => {
    subscriptions.run();
    session.detach();
  };
  try {
    await session.attach();
    await session.send('Network.enable');
  } catch {
    dispose();
    return null;
  }
  // Without the debugger, the page's activity is unknown, so the page always counts as active.
  return { inFlight, lastActivityAt: () => (isLost ? Date.now() : lastActivityAt), dispose };
}

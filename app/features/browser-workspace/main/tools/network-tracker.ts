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

/** Returns null if another debugging session is already active. */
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
      // Requests without a loader ID load the scripts of workers. They are ignored, because the page's debugging
      // session isn't told when they end.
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
  return { inFlight, lastActivityAt: () => (isLost ? Date.now() : lastActivityAt), dispose };
}

import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const POLL_MS = 1000;

type Bridge = NonNullable<Window['DesktopBridge']>;

type SessionIdStore = Pick<SnapshotStore<string | null>, 'getSnapshot' | 'subscribe'>;

/**
 * Creates a store with the ID of the agent runtime's current session. Requests the ID only while the store has
 * subscribers.
 */
export function createSessionIdStore(bridge: Bridge): SessionIdStore {
  const id = createSnapshotStore<string | null>(null, start);
  let generation = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const cancelPolling = () => {
    generation++;
    clearTimeout(timer);
  };
  const clearId = () => {
    cancelPolling();
    id.publish(null);
  };
  async function poll(pollGeneration: number): Promise<void> {
    let sessionId: string | null = null;
    try {
      sessionId = (await bridge.session.getId()).sessionId || null;
    } catch (error) {
      console.warn('[useSessionId] Failed to fetch session ID:', error);
      if (pollGeneration === generation)
        timer = setTimeout(() => void poll(pollGeneration), POLL_MS);
      return;
    }
    if (pollGeneration !== generation) return;
    id.publish(sessionId);
    if (!sessionId) timer = setTimeout(() => void poll(pollGeneration), POLL_MS);
  }
  const fetchId = () => {
    cancelPolling();
    void poll(generation);
  };

  function start() {
    const subscriptions = [
      bridge.onDisconnect(clearId),
      bridge.onReconnecting(clearId),
      bridge.onReconnected(fetchId),
      bridge.onReady(fetchId),
      // Also listens for the runtime's availability, because there is no `onReconnected` event if the first start fails
      // and a later one succeeds.
      bridge.onRuntimeAvailability(({ runtimeConnected }) => {
        if (runtimeConnected && id.getSnapshot() === null) fetchId();
      }),
    ];
    fetchId();
    return () => {
      cancelPolling();
      for (const stop of subscriptions) stop();
    };
  }

  return id;
}

const NO_RUNTIME: SessionIdStore = { getSnapshot: () => null, subscribe: () => () => {} };
const stores = new WeakMap<Bridge, SessionIdStore>();

function getStore(bridge: Bridge | undefined): SessionIdStore {
  if (!bridge) return NO_RUNTIME;
  const store = stores.get(bridge) ?? createSessionIdStore(bridge);
  stores.set(bridge, store);
  return store;
}

/** Returns the ID of the agent runtime's current session, or null if there is none. */
export function useSessionId(): string | null {
  const store = getStore(window.DesktopBridge);
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}

import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const POLL_MS = 1000;

type Bridge = NonNullable<Window['DesktopBridge']>;

type SessionIdStore = Pick<SnapshotStore<string | null>, 'getSnapshot' | 'subscribe'>;

/** The id of the agent runtime's present session; asked for only while somebody wants to know. */
export function createSessionIdStore(bridge: Bridge): SessionIdStore {
  const id = createSnapshotStore<string | null>(null, follow);
  /** An answer counts only as long as nothing newer has been heard. */
  let generation = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const forgetAnswers = () => {
    generation++;
    clearTimeout(timer);
  };
  const lose = () => {
    forgetAnswers();
    id.publish(null);
  };
  async function poll(asked: number): Promise<void> {
    let sessionId: string | null = null;
    try {
      sessionId = (await bridge.session.getId()).sessionId || null;
    } catch (error) {
      console.warn('[useSessionId] Failed to fetch session ID:', error);
      if (asked === generation) timer = setTimeout(() => void poll(asked), POLL_MS);
      return;
    }
    if (asked !== generation) return;
    id.publish(sessionId);
    if (!sessionId) timer = setTimeout(() => void poll(asked), POLL_MS);
  }
  const fetchId = () => {
    forgetAnswers();
    void poll(generation);
  };

  function follow() {
    const subscriptions = [
      bridge.onDisconnect(lose),
      bridge.onReconnecting(lose),
      bridge.onReconnected(fetchId),
      bridge.onReady(fetchId),
      // One that did not start at first has not been there before: nobody says that it is back.
      bridge.onRuntimeAvailability(({ runtimeConnected }) => {
        if (runtimeConnected && id.getSnapshot() === null) fetchId();
      }),
    ];
    fetchId();
    return () => {
      forgetAnswers();
      for (const stop of subscriptions) stop();
    };
  }

  return id;
}

const NO_RUNTIME: SessionIdStore = { getSnapshot: () => null, subscribe: () => () => {} };
const stores = new WeakMap<Bridge, SessionIdStore>();

function storeOf(bridge: Bridge | undefined): SessionIdStore {
  if (!bridge) return NO_RUNTIME;
  const store = stores.get(bridge) ?? createSessionIdStore(bridge);
  stores.set(bridge, store);
  return store;
}

/** Null while the agent runtime has no session. */
export function useSessionId(): string | null {
  const store = storeOf(window.DesktopBridge);
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}

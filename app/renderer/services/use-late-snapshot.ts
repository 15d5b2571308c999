import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * For what mostly changes together with more: a component hears of it in a task of its own, and is not
 * drawn for it alone when something else has had it drawn by then.
 */
export function useLateSnapshot<Value>({
  subscribe,
  getSnapshot,
}: Pick<SnapshotStore<Value>, 'subscribe' | 'getSnapshot'>): Value {
  const subscribeLate = useCallback(
    (listener: () => void) => subscribe(() => setTimeout(listener)),
    [subscribe],
  );
  return useSyncExternalStore(subscribeLate, getSnapshot);
}

import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * For what mostly changes together with more: a component hears of it in a task of its own, and is not
 * drawn for it alone when something else has had it drawn by then. The urgent value it hears of at once.
 */
export function useLateSnapshot<Value>(
  { subscribe, getSnapshot }: Pick<SnapshotStore<Value>, 'subscribe' | 'getSnapshot'>,
  urgent?: Value,
): Value {
  const subscribeLate = useCallback(
    (listener: () => void) =>
      subscribe(() => {
        if (getSnapshot() === urgent) listener();
        else setTimeout(listener);
      }),
    [subscribe, getSnapshot, urgent],
  );
  return useSyncExternalStore(subscribeLate, getSnapshot);
}

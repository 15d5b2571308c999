import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store. After a change, renders the component a moment later, together with other changes, so
 * that it isn't rendered twice. Only a change to `immediateValue` renders it at once.
 */
export function useDeferredSnapshot<Value>(
  { subscribe, getSnapshot }: Pick<SnapshotStore<Value>, 'subscribe' | 'getSnapshot'>,
  immediateValue?: Value,
): Value {
  const subscribeLate = useCallback(
    (listener: () => void) =>
      subscribe(() => {
        if (getSnapshot() === immediateValue) listener();
        else setTimeout(listener);
      }),
    [subscribe, getSnapshot, immediateValue],
  );
  return useSyncExternalStore(subscribeLate, getSnapshot);
}

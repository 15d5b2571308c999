import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store. After most changes, the component renders a moment later, together with others. It only
 * renders immediately if the new value is `immediateValue`.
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

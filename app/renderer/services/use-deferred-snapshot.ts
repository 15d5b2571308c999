import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store, but renders the component a moment after the value has changed. Other state usually
 * changes at the same time, so this avoids rendering twice. If the value changes to `immediateValue`, the component renders at
 * once.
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

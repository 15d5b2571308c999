import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store. Renders the component a moment after a change, because other state usually changes at
 * the same time, and the component would be rendered twice. If the value changes to `immediateValue`, renders the
 * component at once.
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

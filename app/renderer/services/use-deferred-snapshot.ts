import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store. After most changes, the component renders a moment later, together with others. It only
 * renders immediately if the new value is `valueToShowImmediately`.
 */
export function useDelayedStoreValue<Value>(
  { subscribe, getSnapshot }: Pick<SnapshotStore<Value>, 'subscribe' | 'getSnapshot'>,
  valueToShowImmediately?: Value,
): Value {
  const subscribeLate = useCallback(
    (listener: () => void) =>
      subscribe(() => {
        if (getSnapshot() === valueToShowImmediately) listener();
        else setTimeout(listener);
      }),
    [subscribe, getSnapshot, valueToShowImmediately],
  );
  return useSyncExternalStore(subscribeLate, getSnapshot);
}

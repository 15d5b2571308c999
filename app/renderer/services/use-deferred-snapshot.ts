import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

/**
 * Returns the value of a store. Renders a new value in a separate task, so that the rendering doesn't delay the code
 * that changed the store. Only `valueToShowImmediately` is rendered without this delay.
 */
export function useStoreValueInNextTask<Value>(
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

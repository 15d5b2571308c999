import { useCallback, useSyncExternalStore } from 'react';
import type { SnapshotStore } from './snapshot-store';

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

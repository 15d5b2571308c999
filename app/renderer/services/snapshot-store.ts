/** A value outside of React that several components can subscribe to. */
export interface SnapshotStore<Value> {
  getSnapshot(): Value;
  subscribe(listener: () => void): () => void;
  publish(next: Value | ((current: Value) => Value)): void;
}

/** Creates a store for a value that components read with `useSyncExternalStore`. */
export function createSnapshotStore<Value>(
  initial: Value,
  /**
   * Called when the first listener subscribes. It must return a cleanup function, which is called when the last
   * listener unsubscribes.
   */
  start?: () => () => void,
): SnapshotStore<Value> {
  let current = initial;
  let stop: (() => void) | undefined;
  const listeners = new Set<() => void>();
  return {
    getSnapshot: () => current,
    subscribe(listener) {
      const isFirst = listeners.size === 0;
      listeners.add(listener);
      if (isFirst) stop = start?.();
      return () => {
        if (listeners.delete(listener) && listeners.size === 0) stop?.();
      };
    },
    publish(next) {
      const value = next instanceof Function ? next(current) : next;
      if (Object.is(value, current)) return;
      current = value;
      for (const listener of Array.from(listeners)) listener();
    },
  };
}

/** One value that several screens follow, outside of any of them. */
export interface SnapshotStore<Value> {
  getSnapshot(): Value;
  subscribe(listener: () => void): () => void;
  publish(next: Value | ((current: Value) => Value)): void;
}

export function createSnapshotStore<Value>(
  initial: Value,
  /** Begins with the first listener, and is ended with the last one. */
  follow?: () => () => void,
): SnapshotStore<Value> {
  let current = initial;
  let stopFollowing: (() => void) | undefined;
  const listeners = new Set<() => void>();
  return {
    getSnapshot: () => current,
    subscribe(listener) {
      const isFirst = listeners.size === 0;
      listeners.add(listener);
      if (isFirst) stopFollowing = follow?.();
      return () => {
        if (listeners.delete(listener) && listeners.size === 0) stopFollowing?.();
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

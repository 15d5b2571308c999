/** One value that several screens follow, outside of any of them. */
export interface SnapshotStore<Value> {
  getSnapshot(): Value;
  subscribe(listener: () => void): () => void;
  publish(next: Value | ((current: Value) => Value)): void;
}

export function createSnapshotStore<Value>(initial: Value): SnapshotStore<Value> {
  let current = initial;
  const listeners = new Set<() => void>();
  return {
    getSnapshot: () => current,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    publish(next) {
      const value = next instanceof Function ? next(current) : next;
      if (Object.is(value, current)) return;
      current = value;
      for (const listener of [...listeners]) listener();
    },
  };
}

import { createSnapshotStore } from '../services/snapshot-store';

const holder = createSnapshotStore<symbol | null>(null);

/**
 * Acquires the lock for linking a folder to a project, so that this window links only one folder at a time. Returns a
 * function that releases the lock, or null if another folder is being linked.
 */
export function acquireProjectCheckoutLock(): (() => void) | null {
  if (isProjectCheckoutBusy()) return null;
  const token = Symbol('checkout');
  holder.publish(token);
  return () => holder.publish((current) => (current === token ? null : current));
}

export const isProjectCheckoutBusy = (): boolean => holder.getSnapshot() !== null;
export const subscribeProjectCheckoutLock = holder.subscribe;

import { createSnapshotStore } from '../services/snapshot-store';

const holder = createSnapshotStore<symbol | null>(null);

/** Only one folder at a time is joined to a project in this window. Null while another one is. */
export function acquireProjectCheckoutLock(): (() => void) | null {
  if (isProjectCheckoutBusy()) return null;
  const token = Symbol('checkout');
  holder.publish(token);
  return () => holder.publish((current) => (current === token ? null : current));
}

export const isProjectCheckoutBusy = (): boolean => holder.getSnapshot() !== null;
export const subscribeProjectCheckoutLock = holder.subscribe;

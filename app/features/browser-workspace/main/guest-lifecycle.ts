import type { GuestContents, Unsubscribe } from '../../../shell';

/**
 * A tab's guest has come or gone. Without a guest: the tab is no longer the one that the user sees.
 */
export type GuestLifecycleListener = (
  workspaceId: string,
  tabId: string,
  guest?: GuestContents,
  event?: 'registered' | 'removed',
) => void;

/** For those who have to do with the page that the user sees. */
export class GuestLifecycle {
  private readonly listeners = new Set<GuestLifecycleListener>();

  add = (listener: GuestLifecycleListener): Unsubscribe => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  notify: GuestLifecycleListener = (...news) => {
    for (const listener of Array.from(this.listeners)) {
      try {
        listener(...news);
      } catch (error) {
        console.error('[browser-workspace] guest lifecycle listener failed:', error);
      }
    }
  };
}

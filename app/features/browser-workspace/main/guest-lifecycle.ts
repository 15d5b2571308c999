import type { GuestContents, Unsubscribe } from '../../../shell';

/**
 * Called when a tab's guest page was registered or removed, and when a tab is no longer visible. If the tab is no
 * longer visible, `guest` and `event` are missing.
 */
export type GuestLifecycleListener = (
  workspaceId: string,
  tabId: string,
  guest?: GuestContents,
  event?: 'registered' | 'removed',
) => void;

export class GuestLifecycle {
  private readonly listeners = new Set<GuestLifecycleListener>();

  add = (listener: GuestLifecycleListener): Unsubscribe => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  notify: GuestLifecycleListener = (...args) => {
    for (const listener of Array.from(this.listeners)) {
      try {
        listener(...args);
      } catch (error) {
        console.error('[browser-workspace] guest lifecycle listener failed:', error);
      }
    }
  };
}

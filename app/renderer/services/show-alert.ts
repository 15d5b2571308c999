import { createSnapshotStore } from './snapshot-store';

/** The messages that the user hasn't closed yet, the oldest first. */
export const waitingAlerts = createSnapshotStore<readonly string[]>([]);

/**
 * Shows a message in a dialog of the window, with its first line as the heading. Unlike the browser's `alert`, it
 * doesn't block the page.
 */
export function showAlert(message: string): void {
  waitingAlerts.publish((waiting) => (waiting.includes(message) ? waiting : [...waiting, message]));
}

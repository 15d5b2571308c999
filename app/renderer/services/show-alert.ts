import { createSnapshotStore } from './snapshot-store';

/** What the user still has to read, the oldest first. */
export const waitingAlerts = createSnapshotStore<readonly string[]>([]);

/**
 * Tells the user something in a dialog of the window; the first line is its heading. The caller
 * goes on at once: the browser's own box would stop the whole page.
 */
export function showAlert(message: string): void {
  waitingAlerts.publish((waiting) => (waiting.includes(message) ? waiting : [...waiting, message]));
}

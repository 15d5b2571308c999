import { createSnapshotStore } from '../snapshot-store';

/**
 * Increases each time the user has turned on log sharing on the login page. The settings then load the current choice
 * again.
 */
export const loginPageConsentCount = createSnapshotStore(0);

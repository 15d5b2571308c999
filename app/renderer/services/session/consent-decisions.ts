import { createSnapshotStore } from '../snapshot-store';

/**
 * Increases when the user decides outside of the settings whether to share logs. The settings then load the new
 * decision.
 */
export const consentDecisions = createSnapshotStore(0);

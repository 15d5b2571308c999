import { createSnapshotStore } from '../snapshot-store';

/**
 * Increases when the user decides outside of the settings whether to share logs, so that the settings load the new
 * decision.
 */
export const consentDecisions = createSnapshotStore(0);

import { createSnapshotStore } from '../snapshot-store';

/** A counter that increases when the user decides outside of the settings whether to share logs. */
export const consentDecisions = createSnapshotStore(0);

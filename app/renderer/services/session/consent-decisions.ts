import { createSnapshotStore } from '../snapshot-store';

/** Changes with each decision on shared logs that is made outside of the settings. */
export const consentDecisions = createSnapshotStore(0);

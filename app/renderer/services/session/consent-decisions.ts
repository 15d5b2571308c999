import { createSnapshotStore } from '../snapshot-store';

/**
 * Increases when the decision whether to share logs is made elsewhere than in the settings. The settings then load it
 * again.
 */
export const consentDecisions = createSnapshotStore(0);

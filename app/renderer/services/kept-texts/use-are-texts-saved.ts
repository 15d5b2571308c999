import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const saving: SnapshotStore<boolean> = createSnapshotStore(
  true,
  () => window.DesktopBridge?.keptTexts.onSavingChanged(saving.publish) ?? (() => {}),
);

/** Returns false while texts can't be saved, so that they would be lost when the window closes. */
export const useAreTextsSaved = (): boolean =>
  useSyncExternalStore(saving.subscribe, saving.getSnapshot);

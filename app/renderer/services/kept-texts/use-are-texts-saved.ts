import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const saving: SnapshotStore<boolean> = createSnapshotStore(
  true,
  () => window.DesktopBridge?.keptTexts.onSavingChanged(saving.publish) ?? (() => {}),
);

/** Returns false while unsent texts can't be saved. They would be lost if the window closed. */
export const useAreTextsSaved = (): boolean =>
  useSyncExternalStore(saving.subscribe, saving.getSnapshot);

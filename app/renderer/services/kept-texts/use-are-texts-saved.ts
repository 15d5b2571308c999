import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const saving: SnapshotStore<boolean> = createSnapshotStore(
  true,
  () => window.DesktopBridge?.keptTexts.onSavingChanged(saving.publish) ?? (() => {}),
);

/** Returns whether unsent texts can currently be saved. If not, they would be lost if the window closed. */
export const useCanSaveUnsentTexts = (): boolean =>
  useSyncExternalStore(saving.subscribe, saving.getSnapshot);

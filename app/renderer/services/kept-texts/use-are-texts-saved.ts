import { useSyncExternalStore } from 'react';
import { createSnapshotStore, type SnapshotStore } from '../snapshot-store';

const saving: SnapshotStore<boolean> = createSnapshotStore(
  true,
  () => window.DesktopBridge?.keptTexts.onSavingChanged(saving.publish) ?? (() => {}),
);

/** False while what the user writes would be lost with the window. */
export const useAreTextsSaved = (): boolean =>
  useSyncExternalStore(saving.subscribe, saving.getSnapshot);

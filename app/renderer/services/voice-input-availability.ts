import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from './snapshot-store';

/** Whether the cloud service can convert speech to text. Otherwise, the window offers no voice input. */
export const voiceInputAvailability = createSnapshotStore(true);

export const useIsVoiceInputAvailable = (): boolean =>
  useSyncExternalStore(voiceInputAvailability.subscribe, voiceInputAvailability.getSnapshot);

import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from './snapshot-store';

/** Whether the cloud service can turn speech into text. If it can't, the window doesn't offer voice input. */
export const voiceInputAvailability = createSnapshotStore(true);

export const useIsVoiceInputAvailable = (): boolean =>
  useSyncExternalStore(voiceInputAvailability.subscribe, voiceInputAvailability.getSnapshot);

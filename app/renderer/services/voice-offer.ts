import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from './snapshot-store';

/** Whether the cloud service can turn speech into text. If it can't, the window doesn't offer voice input. */
export const voiceOffer = createSnapshotStore(true);

export const useVoiceOffer = (): boolean =>
  useSyncExternalStore(voiceOffer.subscribe, voiceOffer.getSnapshot);

import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from './snapshot-store';

/** Whether the cloud service turns speech into text. Where it can't, nobody is asked to speak. */
export const voiceOffer = createSnapshotStore(true);

export const useVoiceOffer = (): boolean =>
  useSyncExternalStore(voiceOffer.subscribe, voiceOffer.getSnapshot);

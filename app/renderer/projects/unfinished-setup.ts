import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';
import { currentAccountUserId } from '../services/session/offline-read-cache';

const getStorageKey = () => `vostrel.unfinished-setup.${currentAccountUserId()}`;
const keysWrittenSinceStart = new Set<string>();

/** Returns the folder whose setup was interrupted when the application was closed, or null. */
export function findFolderWithUnfinishedSetup(): string | null {
  const key = getStorageKey();
  return keysWrittenSinceStart.has(key)
    ? null
    : readStoredText(getWindowStorage('localStorage'), key);
}

/** Stores that the setup of a folder has started. Call the returned function when it has ended. */
export function markProjectSetupInProgress(folderPath: string): () => void {
  const key = getStorageKey();
  keysWrittenSinceStart.add(key);
  writeStoredText(getWindowStorage('localStorage'), key, folderPath);
  return () => writeStoredText(getWindowStorage('localStorage'), key, null);
}

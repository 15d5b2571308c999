import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';
import { currentAccountUserId } from '../services/session/offline-read-cache';

const getStorageKey = () => `vostrel.unfinished-setup.${currentAccountUserId()}`;
/** The storage keys of setups that began after the application was opened. These setups don't count as interrupted. */
const writtenKeys = new Set<string>();

/** Returns the folder whose setup was interrupted when the application was closed, or null. */
export function readInterruptedSetupFolder(): string | null {
  const key = getStorageKey();
  return writtenKeys.has(key) ? null : readStoredText(getWindowStorage('localStorage'), key);
}

/** Stores that the setup of a folder has started. Call the returned function when it has ended. */
export function recordSetupStart(folderPath: string): () => void {
  const key = getStorageKey();
  writtenKeys.add(key);
  writeStoredText(getWindowStorage('localStorage'), key, folderPath);
  return () => writeStoredText(getWindowStorage('localStorage'), key, null);
}

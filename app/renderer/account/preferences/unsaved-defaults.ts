import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { authSession } from '../../services/session/auth-session';
import type { UserPreferences } from '../../services/session/user-preferences';

const keyOfAccount = () => `vostrel.unsaved-defaults.${authSession.getState().user?.id}`;

/**
 * Stores defaults on this device until the cloud service has saved them. Returns a function that removes the stored
 * defaults.
 */
export function storeUnsavedPreferences(preferences: Partial<UserPreferences>): () => void {
  const storage = getWindowStorage('localStorage');
  const key = keyOfAccount();
  const text = JSON.stringify(preferences);
  writeStoredText(storage, key, text);
  return () => {
    // Only removes the defaults if they haven't changed, because newer ones may have been stored in the meantime.
    if (readStoredText(storage, key) === text) writeStoredText(storage, key, null);
  };
}

/** Returns the defaults that an earlier window could not save. */
export const readUnsavedPreferences = (): Partial<UserPreferences> | null =>
  parseStoredRecord(readStoredText(getWindowStorage('localStorage'), keyOfAccount()));

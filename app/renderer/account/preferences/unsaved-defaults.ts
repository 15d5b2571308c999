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
 * Stores preferences on this device until the cloud service has saved them. Returns a function that deletes them from
 * this device.
 */
export function storePreferencesLocally(unsyncedPreferences: Partial<UserPreferences>): () => void {
  const storage = getWindowStorage('localStorage');
  const key = keyOfAccount();
  const text = JSON.stringify(unsyncedPreferences);
  writeStoredText(storage, key, text);
  return () => {
    // Only deletes these preferences if newer ones haven't replaced them in the meantime.
    if (readStoredText(storage, key) === text) writeStoredText(storage, key, null);
  };
}

export const readUnsavedPreferences = (): Partial<UserPreferences> | null =>
  parseStoredRecord(readStoredText(getWindowStorage('localStorage'), keyOfAccount()));

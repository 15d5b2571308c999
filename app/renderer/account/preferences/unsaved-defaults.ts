import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';
import { authSession } from '../../services/session/auth-session';
import type { UserPreferences } from '../../services/session/user-preferences';

const keyOfAccount = () => `vostrel.unsaved-defaults.${authSession.getState().user?.id}`;

/** Stores defaults on this device until the cloud service has saved them. Returns a function that removes them. */
export function keepUnsavedDefaults(defaults: Partial<UserPreferences>): () => void {
  const storage = windowStorage('localStorage');
  const key = keyOfAccount();
  const text = JSON.stringify(defaults);
  writeStored(storage, key, text);
  return () => {
    // Doesn't remove newer defaults that were stored in the meantime.
    if (readStored(storage, key) === text) writeStored(storage, key, null);
  };
}

/** Returns the defaults that an earlier window could not save. */
export const unsavedDefaults = (): Partial<UserPreferences> | null =>
  parseStoredRecord(readStored(windowStorage('localStorage'), keyOfAccount()));

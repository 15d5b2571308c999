import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';
import { authSession } from '../../services/session/auth-session';
import type { UserPreferences } from '../../services/session/user-preferences';

const keyOfAccount = () => `vostrel.unsaved-defaults.${authSession.getState().user?.id}`;

/** Defaults on their way to the service outlast the window. Answers how to forget them. */
export function keepUnsavedDefaults(defaults: Partial<UserPreferences>): () => void {
  const storage = windowStorage('localStorage');
  const key = keyOfAccount();
  const text = JSON.stringify(defaults);
  writeStored(storage, key, text);
  return () => {
    // Newer ones may stand there by now.
    if (readStored(storage, key) === text) writeStored(storage, key, null);
  };
}

/** What the former window did not come to save. */
export const unsavedDefaults = (): Partial<UserPreferences> | null =>
  parseStoredRecord(readStored(windowStorage('localStorage'), keyOfAccount()));

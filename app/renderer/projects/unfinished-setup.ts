import { readStored, windowStorage, writeStored } from '../services/navigation/window-storage';
import { currentAccountUserId } from '../services/session/offline-read-cache';

const keyOfAccount = () => `vostrel.unfinished-setup.${currentAccountUserId()}`;
/** What these accounts have noted is of this very run. */
const noted = new Set<string>();

/** The folder whose first chat had not begun when the application ended. */
export function unfinishedSetup(): string | null {
  const key = keyOfAccount();
  return noted.has(key) ? null : readStored(windowStorage('localStorage'), key);
}

/** Answers how to say that the setup is not to be taken up again. */
export function noteSetup(folderPath: string): () => void {
  const key = keyOfAccount();
  noted.add(key);
  writeStored(windowStorage('localStorage'), key, folderPath);
  return () => writeStored(windowStorage('localStorage'), key, null);
}

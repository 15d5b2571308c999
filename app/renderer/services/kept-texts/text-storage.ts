import type { KeptTexts, TextChanges } from '../../../shared/channels/kept-texts';
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../navigation/window-storage';

/** Persists the unsent texts of each account. */
export interface UnsentTextStorage {
  read(accountId: string): Promise<KeptTexts>;
  keep(accountId: string, changes: TextChanges): Promise<void>;
  /** Flushes all texts to the disk. Returns whether that succeeded. */
  save(accountId: string): Promise<boolean>;
}

const getStorageKey = (accountId: string) => `vostrel.kept-texts.${accountId}`;

const readFromBrowser = (accountId: string) =>
  (parseStoredRecord(readStoredText(getWindowStorage('localStorage'), getStorageKey(accountId))) ??
    {}) as KeptTexts;

/** Stores the texts in `localStorage`. Used when the page runs in an ordinary browser instead of the application. */
const browserKeeper: UnsentTextStorage = {
  read: async (accountId) => readFromBrowser(accountId),
  async keep(accountId, changes) {
    const entries = Object.entries({ ...readFromBrowser(accountId), ...changes }).filter(
      ([, text]) => text,
    );
    const text = entries.length > 0 ? JSON.stringify(Object.fromEntries(entries)) : null;
    writeStoredText(getWindowStorage('localStorage'), getStorageKey(accountId), text);
  },
  save: async () => true,
};

export const getUnsentTextStorage = (): UnsentTextStorage =>
  window.DesktopBridge?.keptTexts ?? browserKeeper;

import type { KeptTexts, TextChanges } from '../../../shared/channels/kept-texts';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../navigation/window-storage';

/** Where the texts of an account outlast the page. */
export interface TextKeeper {
  read(accountId: string): Promise<KeptTexts>;
  keep(accountId: string, changes: TextChanges): Promise<void>;
  /** Whether all of it would be there after a crash. */
  save(accountId: string): Promise<boolean>;
}

const keyOf = (accountId: string) => `vostrel.kept-texts.${accountId}`;

const readHere = (accountId: string) =>
  (parseStoredRecord(readStored(windowStorage('localStorage'), keyOf(accountId))) ??
    {}) as KeptTexts;

/** An ordinary browser's own storage. */
const browserKeeper: TextKeeper = {
  read: async (accountId) => readHere(accountId),
  async keep(accountId, changes) {
    const kept = Object.entries({ ...readHere(accountId), ...changes }).filter(([, text]) => text);
    const text = kept.length > 0 ? JSON.stringify(Object.fromEntries(kept)) : null;
    writeStored(windowStorage('localStorage'), keyOf(accountId), text);
  },
  save: async () => true,
};

export const textKeeper = (): TextKeeper => window.DesktopBridge?.keptTexts ?? browserKeeper;

import { createEventChannel, createRequestChannel } from './channel';

/** Texts that the page stores for the user, mainly drafts. The page chooses the name of each text. */
export type KeptTexts = Record<string, string>;

/**
 * Matches the names of texts that may be lost without harm. All other texts are drafts that the user hasn't sent yet.
 */
const EXPENDABLE = /^(preview|route|sent)\//;
export const isStorageKeyOfUnsentDraft = (storageKey: string): boolean =>
  !EXPENDABLE.test(storageKey);

/** New texts by their names. Null deletes the stored text. */
export type TextChanges = Record<string, string | null>;

export const keptTextChannels = {
  read: createRequestChannel<[accountId: string], KeptTexts>('kept-texts:read', 1),
  /** Stores either all of the changes or none of them. */
  keep: createRequestChannel<[accountId: string, changes: TextChanges], void>('kept-texts:keep', 2),
  /** Writes the account's drafts and other remembered texts to the disk, and returns whether that succeeded. */
  save: createRequestChannel<[accountId: string], boolean>('kept-texts:save', 1),
  /** Reports whether the user's drafts can currently be saved to disk. */
  onSavingChanged: createEventChannel<boolean>('kept-texts:saving-changed'),
};

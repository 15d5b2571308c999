import { event, request } from './channel';

/** What a person wrote and has not given away yet, by names that the page chooses. */
export type KeptTexts = Record<string, string>;

/** What is only remembered: everything else would be missed. */
const REMEMBERED = /^(preview|route|sent)\//;
export const isUnsentText = (name: string): boolean => !REMEMBERED.test(name);

/** Null forgets what was kept under the name. */
export type TextChanges = Record<string, string | null>;

export const keptTextChannels = {
  read: request<[accountId: string], KeptTexts>('kept-texts:read', 1),
  /** All of them or none: a text that goes from one name to another is never lost between. */
  keep: request<[accountId: string, changes: TextChanges], void>('kept-texts:keep', 2),
  /** Whether all that was kept so far is on the disk now. */
  save: request<[accountId: string], boolean>('kept-texts:save', 1),
  /** Whether the texts reach the disk: told when that changes, and with each attempt that fails. */
  onSavingChanged: event<boolean>('kept-texts:saving-changed'),
};

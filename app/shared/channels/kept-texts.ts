import { event, request } from './channel';

/** What a person wrote and has not given away yet, by names that the page chooses. */
export type KeptTexts = Record<string, string>;

export const keptTextChannels = {
  read: request<[accountId: string], KeptTexts>('kept-texts:read', 1),
  /** Null forgets what was kept under the name. */
  keep: request<[accountId: string, name: string, text: string | null], void>('kept-texts:keep', 3),
  /** Whether the texts reach the disk: told when that changes, and with each attempt that fails. */
  onSavingChanged: event<boolean>('kept-texts:saving-changed'),
};

import type { SetupKickoff } from '../screen-interfaces';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { parseStoredRecord } from '../services/navigation/window-storage';

/** Stores the first prompt of a project's setup chat until it has been sent, so that it isn't lost in a restart. */

const isKickoffOf = (
  entry: Partial<SetupKickoff> | null,
  conversationId: string,
): entry is SetupKickoff =>
  entry?.conversationId === conversationId &&
  typeof entry.message === 'string' &&
  typeof entry.clientMessageId === 'string';

export function readSetupKickoff(conversationId: string | null): SetupKickoff | null {
  if (!conversationId) return null;
  const entry = parseStoredRecord(getUnsentTexts().read('setup', conversationId));
  return isKickoffOf(entry, conversationId) ? entry : null;
}

export const saveSetupKickoff = (entry: SetupKickoff): void =>
  getUnsentTexts().write('setup', entry.conversationId, JSON.stringify(entry));

/**
 * Removes a chat's stored prompt after it was sent. Returns false if another prompt, or none, is stored for this chat.
 */
export function clearSetupKickoff(conversationId: string, clientMessageId: string): boolean {
  if (readSetupKickoff(conversationId)?.clientMessageId !== clientMessageId) return false;
  getUnsentTexts().write('setup', conversationId, null);
  return true;
}

import { isRecord } from '../../../base/common/is-record';
import type { SetupKickoff } from '../regions';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';

/** First prompts that wait until their chat is open: they survive a restart. */

const KEY = 'vostrel_setup_kickoff_outbox';
const VERSION = 1;

function readOutbox(): Record<string, unknown> {
  const stored = parseStoredRecord(readStored(windowStorage('localStorage'), KEY));
  return stored?.version === VERSION && isRecord(stored.byConversation)
    ? stored.byConversation
    : {};
}

function writeOutbox(byConversation: Record<string, unknown>): void {
  const text =
    Object.keys(byConversation).length > 0
      ? JSON.stringify({ version: VERSION, byConversation })
      : null;
  writeStored(windowStorage('localStorage'), KEY, text);
}

const isKickoffOf = (entry: unknown, conversationId: string): entry is SetupKickoff =>
  isRecord(entry) &&
  entry.conversationId === conversationId &&
  typeof entry.message === 'string' &&
  typeof entry.clientMessageId === 'string';

export function readSetupKickoff(conversationId: string | null): SetupKickoff | null {
  if (!conversationId) return null;
  const entry = readOutbox()[conversationId];
  return isKickoffOf(entry, conversationId) ? entry : null;
}

export const saveSetupKickoff = (entry: SetupKickoff): void =>
  writeOutbox({ ...readOutbox(), [entry.conversationId]: entry });

/** Only the very prompt that was sent; false when another one waits, or none. */
export function clearSetupKickoff(conversationId: string, clientMessageId: string): boolean {
  if (readSetupKickoff(conversationId)?.clientMessageId !== clientMessageId) return false;
  const { [conversationId]: _sent, ...left } = readOutbox();
  writeOutbox(left);
  return true;
}

/*
 * Checks that the outbox keeps prompts apart by chat, removes a prompt only for the matching
 * message id, and treats unusable stored text as no prompt.
 */
import { beforeEach, expect, it } from 'vitest';
import { clearSetupKickoff, readSetupKickoff, saveSetupKickoff } from './setup-kickoff-outbox';

const KEY = 'vostrel_setup_kickoff_outbox';
const kickoff = (conversationId: string) => ({
  conversationId,
  message: 'Go',
  clientMessageId: `setup:${conversationId}`,
});

// The tests share one `localStorage`, so entries of an earlier test would affect the next.
beforeEach(() => localStorage.clear());

it('a chat’s setup prompt stays saved until that prompt has been sent, even if another prompt is sent first', () => {
  saveSetupKickoff(kickoff('a'));
  // A second chat shows later that clearing `a` leaves `b` in place.
  saveSetupKickoff(kickoff('b'));
  expect(readSetupKickoff('a')).toEqual(kickoff('a'));
  // A wrong message id must leave the prompt stored; the next call can return true only because it
  // did.
  expect(clearSetupKickoff('a', 'setup:other')).toBe(false);
  expect(clearSetupKickoff('a', 'setup:a')).toBe(true);
  expect(readSetupKickoff('a')).toBeNull();
  expect(readSetupKickoff('b')).toEqual(kickoff('b'));
  expect(clearSetupKickoff('b', 'setup:b')).toBe(true);
  expect(localStorage.getItem(KEY)).toBeNull();
});

it.each([
  ['invalid JSON', '{'],
  [
    'a record of another version',
    JSON.stringify({ version: 2, byConversation: { a: kickoff('a') } }),
  ],
  [
    'a record with the prompt of another chat',
    JSON.stringify({ version: 1, byConversation: { a: kickoff('b') } }),
  ],
])('ignores %s, and replaces it', (_case, text) => {
  localStorage.setItem(KEY, text);
  expect(readSetupKickoff('a')).toBeNull();
  saveSetupKickoff(kickoff('c'));
  expect(readSetupKickoff('c')).toEqual(kickoff('c'));
});

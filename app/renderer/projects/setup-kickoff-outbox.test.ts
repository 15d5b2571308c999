import { beforeEach, expect, it } from 'vitest';
import { clearSetupKickoff, readSetupKickoff, saveSetupKickoff } from './setup-kickoff-outbox';

const KEY = 'vostrel_setup_kickoff_outbox';
const kickoff = (conversationId: string) => ({
  conversationId,
  message: 'Go',
  clientMessageId: `setup:${conversationId}`,
});

beforeEach(() => localStorage.clear());

it('keeps each prompt until the very same one was sent', () => {
  saveSetupKickoff(kickoff('a'));
  saveSetupKickoff(kickoff('b'));
  expect(readSetupKickoff('a')).toEqual(kickoff('a'));
  expect(clearSetupKickoff('a', 'setup:other')).toBe(false);
  expect(clearSetupKickoff('a', 'setup:a')).toBe(true);
  expect(readSetupKickoff('a')).toBeNull();
  expect(readSetupKickoff('b')).toEqual(kickoff('b'));
  expect(clearSetupKickoff('b', 'setup:b')).toBe(true);
  expect(localStorage.getItem(KEY)).toBeNull();
});

it.each([
  ['broken text', '{'],
  ['another version', JSON.stringify({ version: 2, byConversation: { a: kickoff('a') } })],
  ['another chat’s prompt', JSON.stringify({ version: 1, byConversation: { a: kickoff('b') } })],
])('reads nothing from %s, and writes over it', (_case, text) => {
  localStorage.setItem(KEY, text);
  expect(readSetupKickoff('a')).toBeNull();
  saveSetupKickoff(kickoff('c'));
  expect(readSetupKickoff('c')).toEqual(kickoff('c'));
});

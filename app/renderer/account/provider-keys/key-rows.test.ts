import { expect, it } from 'vitest';
import type { ValidationStatus } from '../../../shared/channels/credentials';
import { type KeysState, keyRow, providerOfKey } from './key-rows';

const state = (changes: Partial<KeysState> = {}): KeysState => ({
  drafts: { anthropic: '', openai: '' },
  shown: { anthropic: false, openai: false },
  busy: null,
  error: null,
  ...changes,
});
const typed = (anthropic: string) => ({ drafts: { anthropic, openai: '' } });
const saving = { busy: { provider: 'openai', operation: 'save' } } as const;

it.each<[string, ValidationStatus | null, Partial<KeysState>, string, boolean]>([
  ['nothing typed', null, {}, 'Save', false],
  ['only spaces', null, typed('  '), 'Save', false],
  ['a key', null, typed('key'), 'Save', true],
  ['a key while another one is saved', null, { ...typed('key'), ...saving }, 'Save', false],
  ['nothing beside a saved key', 'valid', {}, 'Remove', true],
  ['spaces beside a saved key', 'invalid', typed(' '), 'Remove', true],
  ['nothing while another one is saved', 'valid', saving, 'Remove', false],
  ['a new key', 'unverified', typed('key'), 'Save replacement', true],
])('offers with %s', (_case, saved, changes, verb, isOffered) => {
  const entry = { provider: 'anthropic', configured: true, validation_status: saved ?? 'valid' };
  const row = keyRow('anthropic', state(changes), { providers: saved ? [entry] : [] });
  expect(row.saved).toBe(saved);
  expect(row.action).toMatchObject({
    name: `${verb} Anthropic API key`,
    isDisabled: !isOffered,
    isRunning: false,
  });
});

it('shows what is wrong on the row of the key, which needs no name there', () => {
  const failed = state({ error: { provider: 'openai', message: 'OpenAI: Unknown key.' } });
  expect(keyRow('openai', failed, null).error).toBe('Unknown key.');
  expect(keyRow('anthropic', failed, null).error).toBeNull();
});

it.each([
  [' sk-ant-api03-a', 'anthropic'],
  ['sk-proj-a', 'openai'],
  ['sk-or-v1-a', null],
])('sends the key %s to %s', (key, provider) => {
  expect(providerOfKey(key)).toBe(provider);
});

import { expect, it } from 'vitest';
import type { ValidationStatus } from '../../../shared/channels/credentials';
import { type ApiKeysState, createApiKeyRowView, guessApiKeyProvider } from './key-rows';

const state = (changes: Partial<ApiKeysState> = {}): ApiKeysState => ({
  drafts: { anthropic: '', openai: '' },
  shown: { anthropic: false, openai: false },
  busy: null,
  error: null,
  ...changes,
});
const typed = (anthropic: string) => ({ drafts: { anthropic, openai: '' } });
const saving = { busy: { provider: 'openai', operation: 'save' } } as const;

it.each<[string, ValidationStatus | null, Partial<ApiKeysState>, string, boolean]>([
  ['no new key', null, {}, 'Save', false],
  ['only spaces', null, typed('  '), 'Save', false],
  ['a new key', null, typed('key'), 'Save', true],
  [
    'a new key while another one is being saved',
    null,
    { ...typed('key'), ...saving },
    'Save',
    false,
  ],
  ['a saved key and no new one', 'valid', {}, 'Remove', true],
  ['a saved key and only spaces', 'invalid', typed(' '), 'Remove', true],
  ['a saved key while another one is being saved', 'valid', saving, 'Remove', false],
  ['a saved key and a new one', 'unverified', typed('key'), 'Save replacement', true],
])('shows the right button for %s', (_case, saved, changes, verb, isOffered) => {
  const entry = { provider: 'anthropic', configured: true, validation_status: saved ?? 'valid' };
  const row = createApiKeyRowView('anthropic', state(changes), { providers: saved ? [entry] : [] });
  expect(row.saved).toBe(saved);
  expect(row.action).toMatchObject({
    name: `${verb} Anthropic API key`,
    isDisabled: !isOffered,
    isRunning: false,
  });
});

it("shows a key's error only in the row of its provider, without the provider's name", () => {
  const failed = state({ error: { provider: 'openai', message: 'OpenAI: Unknown key.' } });
  expect(createApiKeyRowView('openai', failed, null).error).toBe('Unknown key.');
  expect(createApiKeyRowView('anthropic', failed, null).error).toBeNull();
});

it.each([
  [' sk-ant-api03-a', 'anthropic'],
  ['sk-proj-a', 'openai'],
  ['sk-or-v1-a', null],
])('the API key %s is recognized as a key for the provider %s', (key, provider) => {
  expect(guessApiKeyProvider(key)).toBe(provider);
});

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { localKeys } from '../../services/platform/local-keys';
import { createApiKeyForm } from './api-keys';

const save = vi.spyOn(localKeys, 'saveApiKeys');
const readState = vi.fn(async () => {});
let keys: ReturnType<typeof createApiKeyForm>;

beforeEach(() => {
  keys = createApiKeyForm(readState);
  keys.edit('anthropic', ' key ');
});
afterEach(() => vi.resetAllMocks());

it('clears the field after a key was saved, unless the user has typed another one', async () => {
  save.mockResolvedValue();
  await keys.save('anthropic');
  expect(save).toHaveBeenLastCalledWith({ anthropic_api_key: 'key' });
  expect(readState).toHaveBeenCalledTimes(1);
  expect(keys.getSnapshot()).toMatchObject({ drafts: { anthropic: '' }, busy: null });

  keys.edit('anthropic', 'second');
  const saved = keys.save('anthropic');
  keys.edit('anthropic', 'third');
  await keys.save('anthropic');
  await saved;
  expect(save).toHaveBeenCalledTimes(2);
  expect(keys.getSnapshot().drafts.anthropic).toBe('third');
});

it('a rejected API key stays in its field, with an error message, until the user edits the key', async () => {
  save.mockRejectedValue(new Error('Anthropic: Unknown key.'));
  await keys.save('anthropic');
  expect(keys.getSnapshot()).toMatchObject({
    drafts: { anthropic: ' key ' },
    busy: null,
    error: { provider: 'anthropic', message: 'Anthropic: Unknown key.' },
  });
  keys.edit('anthropic', 'other');
  expect(keys.getSnapshot().error).toBeNull();
});

it.each([
  ['fails', () => Promise.reject(new Error('Failed to fetch'))],
  ['gets no answer', () => new Promise(() => {})],
])(
  'reports that a key was saved even if reading the credentials afterwards %s',
  async (_case, readState) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    vi.spyOn(console, 'warn').mockReturnValue();
    save.mockResolvedValue();
    keys = createApiKeyForm(readState);
    keys.edit('anthropic', 'key');
    const saved = keys.save('anthropic');
    await vi.runAllTimersAsync();
    await saved;
    expect(keys.getSnapshot()).toMatchObject({
      drafts: { anthropic: '' },
      busy: null,
      error: null,
    });
  },
);

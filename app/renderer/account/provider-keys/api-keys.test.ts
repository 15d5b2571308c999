import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import { localKeys } from '../../services/platform/local-keys';
import { createApiKeys } from './api-keys';

const PROVIDERS = { anthropic: true } as ProviderAvailability;
const save = vi.spyOn(localKeys, 'saveApiKeys');
const onProvidersChanged = vi.fn();
let keys: ReturnType<typeof createApiKeys>;

beforeEach(() => {
  keys = createApiKeys(onProvidersChanged, async () => {});
  keys.edit('anthropic', ' key ');
});
afterEach(() => vi.resetAllMocks());

it('forgets a typed key once it is saved, but no newer one', async () => {
  save.mockResolvedValue(PROVIDERS);
  await keys.save('anthropic');
  expect(save).toHaveBeenLastCalledWith({ anthropic_api_key: 'key' });
  expect(onProvidersChanged).toHaveBeenCalledWith(PROVIDERS);
  expect(keys.getSnapshot()).toMatchObject({ drafts: { anthropic: '' }, busy: null });

  keys.edit('anthropic', 'second');
  const saved = keys.save('anthropic');
  keys.edit('anthropic', 'third');
  await keys.save('anthropic');
  await saved;
  expect(save).toHaveBeenCalledTimes(2);
  expect(keys.getSnapshot().drafts.anthropic).toBe('third');
});

it('keeps a refused key, and its refusal until something is typed', async () => {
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

it('says that a key is saved when only the reading after it fails', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  save.mockResolvedValue(PROVIDERS);
  keys = createApiKeys(onProvidersChanged, () => Promise.reject(new Error('Failed to fetch')));
  keys.edit('anthropic', 'key');
  await keys.save('anthropic');
  expect(keys.getSnapshot()).toMatchObject({ drafts: { anthropic: '' }, busy: null, error: null });
});

/*
 * Checks which API keys `localKeys.saveApiKeys` passes on to be stored, and that it passes on
 * nothing if a key is invalid or the account changes. Each test answers the credential channels
 * through a stubbed bridge and then inspects the spy that stands in for the saving operation.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { credentialChannels } from '../../../shared/channels/credentials';
import { stubCloudService } from '../cloud/service-fixture';
import { authSession } from '../session/auth-session';
import { createSessionSnapshot } from '../session/session-fixture';
import { localKeys } from './local-keys';

describe('localKeys.saveApiKeys', () => {
  afterEach(() => vi.unstubAllGlobals());

  const stubKeys = (isValid: (provider: string) => boolean) => {
    const service = stubCloudService(() => ({
      providers: [],
      model_catalog: [],
      default_model_selection: { provider: 'openai', model_id: 'gpt' },
    }));
    const saved = vi.fn(() => ({ success: true as const }));
    service.bridge.answer(credentialChannels.detectMachine, () => {
      throw new Error('No detection here.');
    });
    // The status is `valid` even when `is_valid` is false, so a rejection in these tests can only
    // come from `is_valid`.
    service.bridge.answer(credentialChannels.validateProvider, ({ provider }) => ({
      provider,
      is_valid: isValid(provider),
      status: 'valid' as const,
      message: 'Unknown key.',
      redacted_label: '…abc',
      checked_at: 'now',
    }));
    service.bridge.answer(credentialChannels.saveApiKeys, saved);
    return saved;
  };

  it('stores the non-empty keys together with the results of their validation', async () => {
    const saved = stubKeys(() => true);
    // The blank key is skipped after trimming, so it gets no validation entry. The keys themselves
    // are passed on as they were entered, spaces included.
    const keys = { anthropic_api_key: ' ', openai_api_key: ' key ' };
    await localKeys.saveApiKeys(keys);
    const validation = {
      redacted_label: '…abc',
      validation_status: 'valid',
      last_validated_at: 'now',
    };
    expect(saved).toHaveBeenCalledWith(keys, { openai: validation });
  });

  it('stores no key if one of them is invalid', async () => {
    // Anthropic is validated first, so its failure ends the save before OpenAI is tried.
    const saved = stubKeys((provider) => provider === 'openai');
    const keys = { anthropic_api_key: 'a', openai_api_key: 'b' };
    await expect(localKeys.saveApiKeys(keys)).rejects.toThrow('Anthropic: Unknown key.');
    expect(saved).not.toHaveBeenCalled();
  });

  it('stores nothing if another user has signed in during the validation', async () => {
    // Switches the account inside the validation, after `saveApiKeys` has remembered the first
    // user's ID.
    const saved = stubKeys(() => {
      authSession.applyDesktopSessionSnapshot(
        createSessionSnapshot({ user: { id: 'bob' }, generation: 2 }),
      );
      return true;
    });
    await expect(localKeys.saveApiKeys({ openai_api_key: 'a' })).rejects.toThrow(
      'The signed-in account changed',
    );
    expect(saved).not.toHaveBeenCalled();
  });
});

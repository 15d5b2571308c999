/*
 * Tests the credit rules, the availability of OpenRouter's models and the whole sign-in. The first
 * group feeds key and credit data straight into the functions of paid-access. The second drives
 * OpenRouterModelAccess with a hand-set clock and credit checks that the test answers itself, so
 * it decides which check ends first. The last runs OpenRouterOAuthService against simulated
 * accounts, with a real credential store in a temporary folder that is deleted after the test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SimulatedAccounts } from '../../../tests/simulated-accounts';
import { OPENROUTER_CREDITS_REQUIRED } from '../../shared/user-messages';
import { createFakeDesktopShell } from '../../shell/fake';
import { createAccountFilePathGetters } from '../credentials/account-paths';
import { createProviderCredentialStore } from '../credentials/provider-credential-store';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import { OpenRouterModelAccess } from './openrouter-model-access';
import { OpenRouterOAuthService } from './openrouter-oauth-service';
import {
  discoverOpenRouterPaidAccess,
  hasCreditResponseShape,
  hasOpenRouterCredits,
} from './paid-access';

// Credits of 10 with a usage of 9.5 leave 0.5, so the key's own limit decides: nothing remaining
// gives false, 1 remaining gives true. A limit of 5 without a remaining amount, a negative usage
// and missing key data give null, since no conclusion can be drawn from them.
it.each([
  [{ limit: null, limit_remaining: null }, { total_credits: 10, total_usage: 10 }, false],
  [{ limit: null, limit_remaining: null }, { total_credits: 10, total_usage: 9.5 }, true],
  [{ limit: 5, limit_remaining: 0 }, { total_credits: 10, total_usage: 9.5 }, false],
  [{ limit: 5, limit_remaining: 1 }, { total_credits: 10, total_usage: 9.5 }, true],
  [{ limit: 5, limit_remaining: null }, { total_credits: 10, total_usage: 0 }, null],
  [{ limit: null, limit_remaining: null }, { total_credits: 10, total_usage: -1 }, null],
  [null, { total_credits: 10, total_usage: 0 }, null],
])(
  'an OpenRouter key with the limits %j and the credits %j can be used for paid models: %s',
  (key, credits, paid) => {
    // Takes the same two steps as discoverOpenRouterPaidAccess, without the requests: data of the
    // wrong shape never reaches hasOpenRouterCredits.
    const data: [unknown, unknown] = [key, credits];
    expect(hasCreditResponseShape(data) ? hasOpenRouterCredits(...data) : null).toBe(paid);
  },
);

describe('OpenRouter’s models', () => {
  // Only the fields that these tests need. The saved list of models is empty, so a null in a
  // snapshot must come from the credit check.
  const saved = (api_key: string) =>
    ({
      credentials: { openrouter: { api_key } },
      metadata: { openrouter: { available_model_ids: [] } },
    }) as never;

  let now: number;
  // Holds the resolve function of each credit check in the order they started, so its length is
  // the number of checks so far.
  let answers: ((paid: boolean | null) => void)[];
  const onChanged = vi.fn();
  let access: OpenRouterModelAccess;
  beforeEach(() => {
    now = 0;
    answers = [];
    onChanged.mockClear();
    access = new OpenRouterModelAccess({
      discoverPaidAccess: () => new Promise((resolve) => answers.push(resolve)),
      onChanged,
      now: () => now,
    });
  });
  const getModels = (key = 'a') =>
    access.snapshot(saved(key)).metadata.openrouter?.available_model_ids;
  // The check must call discoverPaidAccess before it first waits. Otherwise its resolve function
  // wouldn't be in the list yet when the next line answers it.
  const checkCredits = async (answer: boolean | null, key = 'a') => {
    const check = access.check(key);
    answers.at(-1)?.(answer);
    await check;
  };

  it('are checked again after a minute, with one check for simultaneous requests', async () => {
    const both = [access.refresh(saved('a')), access.refresh(saved('a'))];
    expect(answers).toHaveLength(1);
    answers[0]?.(true);
    await Promise.all(both);
    // One millisecond before the minute is over the earlier answer still counts; at 60,000 a new
    // check starts. Nobody answers that one, so its promise isn't awaited.
    now = 59_999;
    await access.refresh(saved('a'));
    expect(answers).toHaveLength(1);
    now = 60_000;
    void access.refresh(saved('a'));
    expect(answers).toHaveLength(2);
  });

  it('stay available after credits were found, until a later check finds none', async () => {
    expect(getModels()).toEqual([]);
    await checkCredits(null);
    expect(getModels()).toEqual([]);
    await checkCredits(true);
    expect(getModels()).toBeNull();
    // Even an hour later the models stay available, and an unknown result (null) doesn't withdraw
    // them either.
    now = 3_600_000;
    expect(getModels()).toBeNull();
    await checkCredits(null);
    expect(getModels()).toBeNull();

    // The newer check is answered first, with false. The older one then says true, which must not
    // bring the models back.
    const [older, newer] = [access.check('a'), access.check('a')];
    answers.at(-1)?.(false);
    await newer;
    expect(getModels()).toEqual([]);
    answers.at(-2)?.(true);
    await older;
    expect(getModels()).toEqual([]);
    // One call for the credits that were found and one for their loss. The unknown results and the
    // outdated answer change nothing, so they aren't reported.
    expect(onChanged).toHaveBeenCalledTimes(2);
  });

  it('are available to a request even if the settings start another check before that of the request ends', async () => {
    const request = access.refresh(saved('a'));
    // This second check is never answered. The request must get its result from its own check and
    // not wait for the newer one.
    void access.check('a');
    answers[0]?.(true);
    expect((await request).metadata.openrouter?.available_model_ids).toBeNull();
  });

  it('depend only on the credits of the current key, also after another account has signed in', async () => {
    await checkCredits(true, 'a');
    expect(getModels('b')).toEqual([]);
    // The check of key a starts before that of key b but ends after it. Each result must count for
    // its own key only.
    const late = access.check('a');
    await checkCredits(false, 'b');
    answers.at(-2)?.(true);
    await late;
    expect([getModels('a'), getModels('b')]).toEqual([null, []]);
    const removed = { credentials: {}, metadata: {} } as never;
    // Without a saved key the snapshot comes back as the same object, not as a copy.
    expect(access.snapshot(removed)).toBe(removed);
  });
});

describe('connecting OpenRouter', () => {
  let home: string;
  let accounts: SimulatedAccounts;
  beforeEach(async () => {
    home = await mkdtemp(join(tmpdir(), 'openrouter-'));
    accounts = new SimulatedAccounts();
  });
  afterEach(async () => {
    accounts.stop();
    await rm(home, { recursive: true });
  });

  it('saves only a valid key with credits', async () => {
    const env = await accounts.start();
    const { opener, secrets } = createFakeDesktopShell();
    const store = createProviderCredentialStore(
      createAccountFilePathGetters(home),
      createSealedSecrets(secrets),
    );
    // Also switches the fake validation: while it contains text, the key is invalid; once it is
    // empty, the key is valid.
    let message = 'OpenRouter does not know this key.';
    const service = new OpenRouterOAuthService({
      store,
      openUrl: opener.openUrl,
      env,
      discoverPaidAccess: (apiKey) => discoverOpenRouterPaidAccess(apiKey, env),
      validateCredential: async () => ({
        provider: 'openrouter',
        status: message ? 'invalid' : 'valid',
        is_valid: !message,
        message,
        redacted_label: 'sk-…1',
        checked_at: null,
      }),
    });
    const connect = async (answer = {}) => {
      const connected = service.connect('ann');
      // A sign-in may fail before the test awaits its promise. This handler keeps Node from
      // reporting an unhandled rejection, while the returned promise still rejects for the caller.
      connected.catch(() => {});
      const page = await vi.waitFor(() => {
        // Takes the URL out of the list, so that the next sign-in waits for its own page instead
        // of finding this one again.
        const url = opener.openedUrls.shift();
        expect(url).toBeDefined();
        return String(url);
      });
      await accounts.confirmConnection(page, answer);
      return connected;
    };
    await expect(connect()).rejects.toThrow(message);
    message = '';
    accounts.credits = 0;
    await expect(connect()).rejects.toThrow(OPENROUTER_CREDITS_REQUIRED);
    // Credits are still 0 here, but the wrong code fails earlier, at the exchange, and so gives a
    // different error.
    await expect(connect({ code: 'guessed' })).rejects.toThrow(
      'OpenRouter OAuth key exchange failed (403): Bad code',
    );
    // None of the three failed sign-ins may have saved anything.
    expect((await store.readLocalProviderCredentialSnapshot('ann')).metadata).toEqual({});

    accounts.credits = 1;
    expect(await connect()).toMatchObject({ connected: true, redactedLabel: 'sk-…1' });
    // Losing the credits later doesn't disconnect the account: the key stays saved and the status
    // only gains an error.
    accounts.credits = 0;
    expect(await service.checkedStatus('ann')).toMatchObject({
      connected: true,
      connectionError: OPENROUTER_CREDITS_REQUIRED,
    });
    expect(await service.disconnect('ann')).toMatchObject({ connected: false });
  });
});

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createTestAccessToken } from '../../session/test-tokens';
import { CredentialManager } from './credential-manager';
import {
  createEmptyProviderCredentials,
  emptyMachineCredentialState,
  type LocalProviderCredentialSnapshot,
  type MachineCredentialState,
} from './credential-records';
import {
  type RefreshOutcome,
  RuntimeCredentialSynchronizer,
} from './runtime-credential-synchronizer';

let snapshot: LocalProviderCredentialSnapshot;
let machine: MachineCredentialState;

beforeEach(() => {
  snapshot = createEmptyProviderCredentials();
  machine = emptyMachineCredentialState();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function save(provider: 'anthropic' | 'openai' | 'google', status: 'valid' | 'invalid' = 'valid') {
  snapshot.credentials[provider] = { api_key: `key-of-${provider}` };
  snapshot.metadata[provider] = {
    redacted_label: '…',
    validation_status: status,
    last_validated_at: 'now',
  };
}

describe('CredentialManager', () => {
  const writeMachineCacheState = vi.fn(async () => {});
  const resolve = async (token: string | null = createTestAccessToken({ sub: 'ada' })) => {
    const manager = new CredentialManager({
      getAccessToken: () => token,
      detectMachineCredentials: async () => machine,
      getLocalProviderCredentialSnapshot: async () => snapshot,
      writeMachineCacheState,
    });
    const { kind, apiKey, readiness } = await manager.resolveCodingCredentials();
    return [kind, apiKey, readiness.conversation_ready];
  };
  const findClaude = () => Object.assign(machine.claude, { detected: true, valid: true });

  it.each<[string, () => void, unknown[]]>([
    ['on nothing', () => {}, ['none', undefined, false]],
    ['not on a sign-in of this computer alone', findClaude, ['none', undefined, false]],
    [
      'on that sign-in, once a key is valid',
      () => {
        save('openai');
        findClaude();
      },
      ['machine-claude', undefined, true],
    ],
    [
      'on a subscription',
      () => Object.assign(machine.codex, { subscription_connected: true }),
      ['machine-codex', undefined, true],
    ],
    [
      'on the first valid key',
      () => {
        save('anthropic', 'invalid');
        save('openai');
      },
      ['account-openai', 'key-of-openai', true],
    ],
    ['not on a key for something else', () => save('google'), ['none', undefined, false]],
  ])('runs coding agents %s', async (_name, change, expected) => {
    change();
    expect(await resolve()).toEqual(expected);
  });

  it("finds the signed-in user's credentials, even if the result can't be saved", async () => {
    save('openai');
    writeMachineCacheState.mockRejectedValueOnce(new Error('disk full'));
    expect(await resolve()).toEqual(['account-openai', 'key-of-openai', true]);
    expect(await resolve(null)).toEqual(['none', undefined, false]);
  });
});

describe('RuntimeCredentialSynchronizer', () => {
  let token: { accessToken: string; accountId: string; generation: number };
  let outcome: Partial<RefreshOutcome> | Error;
  let now: number;
  let synchronizer: RuntimeCredentialSynchronizer;
  const client = {
    isReady: () => true,
    configureRuntime: vi.fn(async (_request: { credentialVersion: number }) => {}),
    updateRuntimeCredentials: vi.fn(async (_request: { credentialVersion: number }) => {}),
  };
  let current: typeof client | null;
  const refreshAccessToken = vi.fn(async (_options: { force: boolean }) => {
    if (outcome instanceof Error) throw outcome;
    return { status: 'ok', reason: null, ...token, ...outcome } as RefreshOutcome;
  });

  const expiring = (seconds: number) =>
    createTestAccessToken({ sub: 'ada', expiresInSeconds: seconds });

  beforeEach(() => {
    now = Date.now();
    token = { accessToken: expiring(600), accountId: 'ada', generation: 1 };
    outcome = {};
    current = client;
    for (const call of [client.configureRuntime, client.updateRuntimeCredentials]) call.mockReset();
    refreshAccessToken.mockClear();
    synchronizer = new RuntimeCredentialSynchronizer({
      cloud: { credentialProvider: () => token, refreshAccessToken },
      getSidecarClient: () => current,
      getFallbackAccountId: () => null,
      hasSession: () => true,
      isShuttingDown: () => false,
      emptyMachineState: emptyMachineCredentialState,
      detectMachineCredentials: async () => ({ ...machine, checked_at: String(Math.random()) }),
      getLocalProviderCredentialSnapshot: async () => snapshot,
      resolveCodingCredentials: async () => {},
      onRetryError: () => {},
      now: () => now,
    });
  });

  const configure = () =>
    synchronizer.configureRuntime(async () => ({
      apiBaseUrl: 'http://cloud',
      originRuntimeId: 'origin',
      additionalTools: [],
    }));
  const update = (force = false) => synchronizer.updateCredentials(force, true);

  it('sends the credentials to the runtime with its configuration, and again when they change', async () => {
    save('openai');
    await configure();
    expect(client.configureRuntime).toHaveBeenCalledWith(
      expect.objectContaining({
        accountId: 'ada',
        providerSecrets: { openai: 'key-of-openai' },
        credentialVersion: now,
      }),
    );
    expect(await update()).toBe(now);
    expect(client.updateRuntimeCredentials).not.toHaveBeenCalled();
    save('anthropic');
    expect(await update()).toBe(now + 1);
    expect(await update(true)).toBe(now + 2);
    current = { ...client };
    expect(await update()).toBe(now + 3);
  });

  it('delivers updates in order, even if an earlier one fails', async () => {
    const order: number[] = [];
    client.updateRuntimeCredentials
      .mockImplementationOnce(async () => Promise.reject(new Error('first')))
      .mockImplementationOnce(async ({ credentialVersion }) => void order.push(credentialVersion));
    const results = await Promise.allSettled([update(true), update(true)]);
    expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
    expect(order).toEqual([now + 1]);
  });

  it.each<[string, () => void]>([
    ['the account', () => Object.assign(token, { accountId: 'eve' })],
    ['the runtime', () => synchronizer.reset()],
    [
      'its client',
      () => {
        current = { ...client };
      },
    ],
  ])('rejects a delivery during which %s has changed', async (_name, change) => {
    client.configureRuntime.mockImplementationOnce(async () => change());
    await expect(configure()).rejects.toMatchObject({
      message: 'Runtime session changed during credential discovery',
      retryable: false,
    });
  });

  it('keeps using a valid token when renewing it fails, until it expires', async () => {
    const resolve = (force = false) => synchronizer.resolveAccessToken(force);
    for (const failure of [{ status: 'transient' as const, reason: 'busy' }, new Error('busy')]) {
      outcome = failure;
      expect(await resolve()).toMatchObject({ status: 'ok', accessToken: token.accessToken });
      expect(await resolve(true)).toMatchObject({
        status: 'refresh_failed',
        message: expect.stringMatching(/Retry shortly\. busy$/),
      });
    }
    token.accessToken = expiring(-10);
    expect(await resolve()).toMatchObject({ status: 'refresh_failed' });
    outcome = { status: 'reauth_required', accessToken: null };
    expect(await resolve()).toEqual({ status: 'no_credentials' });
    await expect(configure()).rejects.toMatchObject({ code: 'auth_required', retryable: false });
  });

  it('renews rejected credentials once for simultaneous calls, and retries if the renewal fails', async () => {
    await configure();
    const asked = () => refreshAccessToken.mock.calls.filter(([{ force }]) => force).length;
    await synchronizer.recoverAutomatically(now - 1);
    expect(asked()).toBe(0);
    const recovering = synchronizer.recoverAutomatically(now);
    await Promise.all([recovering, synchronizer.recoverAutomatically(now)]);
    expect(asked()).toBe(1);

    vi.useFakeTimers();
    outcome = { status: 'transient', accessToken: null };
    await expect(synchronizer.recoverAutomatically()).rejects.toThrow('Retry shortly.');
    outcome = {};
    await vi.advanceTimersByTimeAsync(1000);
    expect(asked()).toBe(3);
    expect(client.updateRuntimeCredentials).toHaveBeenCalledTimes(2);
  });

  it("doesn't renew rejected credentials while newer ones are being delivered", async () => {
    await configure();
    token = { ...token, accessToken: expiring(900), generation: 2 };
    const delivery = synchronizer.refreshAuthenticationCredentials();
    await Promise.all([delivery, synchronizer.recoverAutomatically(now)]);
    expect(refreshAccessToken).not.toHaveBeenCalledWith({ force: true });
    expect(client.updateRuntimeCredentials).toHaveBeenCalledTimes(1);
  });
});

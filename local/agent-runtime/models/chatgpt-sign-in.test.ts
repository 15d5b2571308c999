/*
 * Tests how `ChatGptSignIns` and `CodexOAuthStore` renew tokens, with a real store in a temporary
 * folder and a simulated accounts service. `connect` stores a sign-in that has already expired, so
 * the next call to `current` has to renew it. Each test starts with a new folder, store and list
 * of concealed secrets.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { SimulatedAccounts } from '../../../tests/simulated-accounts';
import { ChatGptSignIns } from './chatgpt-sign-in';
import { createTurnError } from './provider-errors';
import { toProviderFailure } from './provider-failure';

let folder: string;
let accounts: SimulatedAccounts;
let store: CodexOAuthStore;
let signIns: ChatGptSignIns;
let concealed: string[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'chatgpt-'));
  accounts = new SimulatedAccounts();
  const env = { ...(await accounts.start()), VOSTREL_CODEX_OAUTH_STORE_DIR: folder };
  store = new CodexOAuthStore(folder);
  concealed = [];
  signIns = new ChatGptSignIns((secret) => concealed.push(secret), env);
});
afterEach(async () => {
  vi.restoreAllMocks();
  accounts.stop();
  await rm(folder, { recursive: true });
});

/**
 * Registers `refresh-1` with the simulated service whatever is stored, so another argument creates
 * a sign-in whose renewal is refused.
 */
async function connect(refresh = 'refresh-1'): Promise<void> {
  accounts.secrets.push('refresh-1');
  const credential = { type: 'oauth', access: 'old', refresh, expires: 0, accountId: 'c' } as const;
  await store.replaceFromLogin('ann', credential);
}

it('an expired ChatGPT token is renewed only once, even if several turns need it', async () => {
  await connect();
  const [one, other] = await Promise.all([signIns.current('ann'), signIns.current('ann')]);
  // Both calls return the same object because they wait for one shared renewal. Later results are
  // read from the store, so they are compared by content.
  expect(one).toBe(other);
  expect(accounts.at('/oauth/token')).toHaveLength(1);
  expect(await store.read('ann')).toEqual(one);
  expect(await signIns.current('ann')).toEqual(one);
  expect(concealed).toEqual(expect.arrayContaining([one.access, one.refresh]));
  // ChatGPT can reject a token before it expires. In that case, a new token must be requested.
  expect((await signIns.current('ann', one.access)).access).not.toBe(one.access);
});

it('the user is asked to connect ChatGPT again if the account is no longer connected', async () => {
  const signedOut = { kind: 'signed-out' };
  await expect(signIns.current('ann')).rejects.toMatchObject(signedOut);
  await connect('unknown-refresh');
  await expect(signIns.current('ann')).rejects.toMatchObject(signedOut);
  await connect();
  const ask = fetch;
  // Disconnects the account after the service has answered but before `current` can store the new
  // tokens. `current` must then discard them instead of bringing the account back.
  vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
    const answer = await ask(...request);
    await store.clear('ann');
    return answer;
  });
  await expect(signIns.current('ann')).rejects.toMatchObject(signedOut);
  expect(await store.read('ann')).toBeNull();
  const failure = await signIns.current('ann').catch(toProviderFailure);
  expect(createTurnError(failure as never, 'ChatGPT', 'm').code).toBe(
    'codex_oauth_reconnect_required',
  );
});

it('a ChatGPT account stays disconnected if the user disconnects it while its token is being renewed', async () => {
  // Each round gives the disconnection one more turn of the event loop before the renewal starts,
  // from 0 to 39, so that the two overlap at different points.
  for (let round = 0; round < 40; round += 1) {
    await connect();
    // Read before the disconnection begins, so that `renew` receives the generation of a sign-in
    // that existed, as a renewal in progress would.
    const signIn = await store.readSignIn('ann');
    if (!signIn) throw new Error('There is no sign-in.');
    const disconnected = store.clear('ann');
    for (let turn = 0; turn < round; turn += 1) await new Promise(setImmediate);
    await Promise.all([disconnected, store.renew('ann', signIn)]);
    expect(await store.read('ann')).toBeNull();
  }
});

/*
 * Checks `ForgeCustodyClient` against a real HTTP server on the loopback address. The setup resets
 * the clock, the account, the answers and the list of requested paths before each test, then
 * starts a server and a client. The client reads the clock and the account through closures, and
 * the server looks up its answer at each request, so a test plays out expiry, outages or another
 * sign-in by changing these variables between calls.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { STEP_TIMEOUT_MS } from '../../../../../tests/step-timeout';
import { type Account, ForgeCustodyClient } from './forge-custody-client';

const DAY_MS = 24 * 60 * 60_000;
const pushBaseUrl = 'https://git.example';
const ready = {
  ready: true,
  worker_ready: true,
  managed_forge_handoff: true,
  strict_actor_placement: true,
  protocol_version: 3,
};

let now: number;
let account: Account | null;
let client: ForgeCustodyClient;
/** The cloud service's responses by path. Each is a status, a body, or both. */
let answers: Record<string, unknown>;
let asked: string[];

beforeEach(async () => {
  now = Date.now();
  account = { accessToken: 'token', accountId: 'ada' };
  asked = [];
  answers = {
    '/forge/custody': { enabled: true, push_base_url: pushBaseUrl },
    '/runtime-handoff/readiness': ready,
  };
  // A number is sent as a status with a body that isn't JSON, a pair as status and body, and
  // anything else as the body of a 200 response. Paths without an entry get a 500.
  const server = createServer((request, response) => {
    asked.push(String(request.url));
    const answer = answers[String(request.url)] ?? 500;
    const [status, body] = Array.isArray(answer) ? answer : [200, answer];
    response.writeHead(typeof answer === 'number' ? answer : status);
    response.end(typeof answer === 'number' ? 'no JSON' : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  client = new ForgeCustodyClient({
    apiBaseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    getAuth: () => account,
    trustCertificate: async (certificate) => certificate && `/trusted/${certificate}`,
    now: () => now,
  });
});

describe('Vostrel Git', () => {
  it('counts as unavailable only after the cloud service has confirmed this', async () => {
    answers['/forge/custody'] = 500;
    // The 500 leaves nothing saved, so `enabled` is false only by default and the next call asks
    // again. A valid `enabled: false` is saved with its time, which makes the state known.
    expect(await client.currentCapability(STEP_TIMEOUT_MS)).toMatchObject({ enabled: false });
    expect(client.isKnown).toBe(false);
    answers['/forge/custody'] = { enabled: false };
    expect(await client.currentCapability(STEP_TIMEOUT_MS)).toMatchObject({ enabled: false });
    expect(client.isKnown).toBe(true);
  });

  it.each<[string, object, boolean]>([
    ['is available if the cloud service offers it', {}, true],
    [
      'is available without cloud sandboxes if it doesn’t need them',
      {
        '/forge/custody': { enabled: true, push_base_url: pushBaseUrl, handoff_required: false },
        '/runtime-handoff/readiness': 500,
      },
      true,
    ],
    [
      'isn’t available without a secure address',
      { '/forge/custody': { enabled: true, push_base_url: 'http://git.example' } },
      false,
    ],
    [
      'isn’t available with cloud sandboxes of another version',
      { '/runtime-handoff/readiness': { ...ready, protocol_version: 2 } },
      false,
    ],
    ['isn’t available if it is disabled', { '/forge/custody': { enabled: false } }, false],
  ])('%s', async (_name, more, enabled) => {
    Object.assign(answers, more);
    expect(await client.currentCapability(STEP_TIMEOUT_MS)).toMatchObject({ enabled });
  });

  it('still counts as available for 30 days after the cloud service last confirmed it', async () => {
    expect(client.capability().enabled).toBe(false);
    await client.refreshCapability();
    answers['/forge/custody'] = 500;
    expect((await client.refreshCapability()).enabled).toBe(true);
    answers['/forge/custody'] = { enabled: 'yes' };
    // Neither the 500 nor the `enabled` that isn't a boolean renews the time of the first
    // response. Its age is now exactly 30 days, which still counts; one more millisecond ends it.
    now += 30 * DAY_MS;
    expect((await client.refreshCapability()).enabled).toBe(true);
    now += 1;
    expect(client.capability().enabled).toBe(false);
  });

  it('issues separate tokens for each account, and reuses them while they are valid', async () => {
    const expires_at = new Date(now + 200_000).toISOString();
    answers['/forge/tokens'] = { token: 'one', expires_at };
    const mint = () => client.mintWrite('proj_0123456789ab');
    const [first, same] = await Promise.all([mint(), mint()]);
    expect(first).toMatchObject({ token: 'one', pushBaseUrl });
    expect(same).toBe(first);
    answers['/forge/tokens'] = { token: 'two', expires_at };
    // Leaves 200,000 - 80,000 = 120,000 ms, exactly the minimum lifetime for a push, so the token
    // is reused. The further 1000 ms below leave 119,000, and a new one is requested.
    now += 80_000;
    expect(await mint()).toBe(first);
    account = { accessToken: 'other', accountId: 'eve' };
    expect(await mint()).toMatchObject({ token: 'two' });
    account = { accessToken: 'token', accountId: 'ada' };
    now += 1000;
    expect(await mint()).toMatchObject({ token: 'two' });
    // The two simultaneous calls share one request, `eve` needs one, and the last replaces the
    // token of `ada` that became too short-lived.
    expect(asked.filter((path) => path === '/forge/tokens')).toHaveLength(3);
  });

  it('ignores tokens that were requested before the last sign-in', async () => {
    const expires_at = new Date(now + 200_000).toISOString();
    answers['/forge/tokens'] = { token: 'one', expires_at };
    const mint = () => client.mintWrite('proj_0123456789ab');
    // Runs up to its first `await` at once, so it already holds the old token map when
    // `forgetTokens` replaces it. Token `one` lands in that old map, where the next call doesn't
    // find it.
    const last = mint();
    client.forgetTokens();
    await last;
    answers['/forge/tokens'] = { token: 'two', expires_at };
    expect(await mint()).toMatchObject({ token: 'two' });
    client.forgetTokens();
    answers['/forge/tokens'] = { token: 'three', expires_at };
    expect(await mint()).toMatchObject({ token: 'three' });

    client.forgetTokens();
    const underWay = mint();
    client.forgetTokens();
    const ofNextSession = mint();
    // Both tokens have the same text, so only the identity of the objects shows that the second
    // call made its own request instead of joining the one under way.
    expect(await ofNextSession).not.toBe(await underWay);
    expect(await mint()).toBe(await ofNextSession);
  });

  it.each([
    [[503, { error: { code: 'forge_token_mint_disabled' } }], 'disabled'],
    [[503, { error: { code: 'forge_repository_failed' } }], 'provisioning-failed'],
    [[400, { error: { code: 'forge_token_project_is_linked' } }], 'linked'],
    [[404, {}], 'missing'],
    [403, 'forbidden'],
    [503, 'unavailable'],
    [{ token: 'x', expires_at: 'soon' }, 'unavailable'],
  ])('reports why there is no token if the response is %j', async (answer, kind) => {
    // A bare 403 or 503 carries no error code, so the status alone decides. The last row is a 200
    // response whose expiry date can't be parsed.
    answers['/forge/tokens'] = answer;
    expect(await client.mintWrite('proj_0123456789ab')).toMatchObject({ kind });
  });
});

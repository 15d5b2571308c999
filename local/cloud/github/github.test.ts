/*
 * Checks how the service connects an account with GitHub, gives out repository credentials, renews
 * tokens and discards refused ones. A simulated GitHub stands in for the real one, and its fields
 * decide which codes are approved, how long tokens live and how a request is answered. The tests
 * share one service, one signed-in account and this GitHub, so the hook after each test
 * disconnects the account and resets the token lifetime and the request handler. Changes to
 * repositories aren't reset there, so a test that makes them has to undo them.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { GitHub, type User } from '../../../tests/github/github';
import { connectSimulatedAgentRuntime } from '../test-clients';
import {
  createTestCheckout,
  startTestService,
  type TestCaller,
  type TestService,
} from '../test-service';
import { readGitHubAppSettings } from './github-app';

let github: GitHub;
let service: TestService;
let ann: TestCaller;
let ada: User;

beforeAll(async () => {
  // The simulated GitHub has to run before the service starts, because the App's settings are read
  // from it.
  github = await GitHub.start();
  ada = github.users[0] as User;
  service = await startTestService(undefined, {
    githubApp: readGitHubAppSettings(github.settings),
  });
  ann = await service.signIn('host');
  // The runtime is registered with the hash of "proof", while `credential` sends the word itself
  // in a header.
  const digest = createHash('sha256').update('proof').digest('hex');
  await connectSimulatedAgentRuntime(service.address, ann.token, 'runtime', [], digest);
  await github.createRepository('ada/shop');
});
afterEach(async () => {
  // Eight hours is far above the 10 minutes before expiry at which a renewal becomes due, so
  // tokens are renewed only in tests that shorten this.
  github.secondsToLive = 8 * 60 * 60;
  github.onRequest = () => undefined;
  await ann.request('DELETE', '/github/connection');
});
afterAll(async () => {
  await service.close();
  await github.stop();
});

interface Flow {
  flow_id: string;
  user_code: string;
  expires_in: number;
}

const start = () => ann.json<Flow>('POST', '/github/connection/device/start', {});
/**
 * The default for `who` is evaluated at each call, so it finds the account that `beforeAll` has
 * signed in.
 */
const poll = ({ flow_id }: Flow, who = ann) =>
  who.json('POST', '/github/connection/device/poll', { flow_id });
const status = () => ann.json<Record<string, unknown>>('GET', '/github/connection');

async function connect() {
  const flow = await start();
  // Plays the user who enters the code on GitHub. This has to precede the poll, which would
  // otherwise report that the sign-in is still pending.
  github.devices.set(flow.user_code, ada);
  expect(await poll(flow)).toEqual({ pending: false, connected: true });
}

/**
 * Asks for a credential as the agent runtime would. Returns the whole answer on success but only
 * the error code as a string on failure, so a test can compare either one directly.
 */
async function credential(target: object, purpose = 'write', proof = 'proof') {
  const path = '/agents/sidecar/runtimes/repository-credential';
  const headers = { 'X-Vostrel-Runtime-Token': proof };
  const answer = await ann.request('POST', path, { target, purpose }, headers);
  const body = (await answer.json()) as {
    password: string;
    expires_at: string;
    error_code: string;
  };
  return answer.ok ? body : body.error_code;
}

it('an account is connected to GitHub after its user has entered the code there', async () => {
  expect(await status()).toMatchObject({ configured: true, state: 'disconnected' });
  const flow = await start();
  expect(flow).toMatchObject({ expires_in: 600, interval: 1 });
  expect(await poll(flow)).toMatchObject({ pending: true });
  github.devices.set(flow.user_code, ada);
  const other = await service.signIn('collaborator');
  // Another account can't complete the flow by knowing its ID, and its attempt doesn't use up the
  // flow: the next poll by the owner still connects.
  expect(await poll(flow, other)).toMatchObject({ connected: false });
  expect(await poll(flow)).toEqual({ pending: false, connected: true });
  expect(await status()).toMatchObject({
    connected: true,
    github_login: 'ada',
    install_url: 'https://github.com/apps/vostrel-tests/installations/new',
  });
  expect(await other.json('GET', '/github/connection')).toMatchObject({ connected: false });

  const stored = await readFile(join(service.dataFolder, 'cloud.db-wal'), 'latin1');
  // Shows that the file really contains the table's data. Without this, the next check would also
  // pass on a file to which nothing relevant had been written.
  expect(stored).toContain('github_connections');
  expect(stored).not.toMatch(/gh[ur]_[0-9a-f]{8}/);
});

it.each([
  ['denied', (flow: Flow) => github.devices.set(flow.user_code, 'denied')],
  ['expired', (flow: Flow) => github.devices.set(flow.user_code, 'expired')],
  [
    'cancelled while GitHub is asked',
    (flow: Flow) => {
      github.devices.set(flow.user_code, ada);
      // Cancels at the last possible moment: GitHub has already issued the tokens, and the service
      // is asking whose they are. `connect` calls `isCurrent` after that answer, so it stores
      // nothing and returns false.
      github.onRequest = async (request) => {
        if (request !== 'GET /user') return;
        await ann.json('POST', '/github/connection/device/cancel', { flow_id: flow.flow_id });
      };
    },
  ],
])(
  'does not connect the account if the code was %s, but does so with the next one',
  async (_, meet) => {
    const flow = await start();
    meet(flow);
    expect(await poll(flow)).toEqual({ pending: false, connected: false });
    expect(await status()).toMatchObject({ connected: false });
    github.onRequest = () => undefined;
    await connect();
  },
);

it('an account is connected once GitHub is available again, without entering the code a second time', async () => {
  const flow = await start();
  github.devices.set(flow.user_code, ada);
  // The first outage hits before GitHub has issued tokens, the second one after it. A 502 makes
  // the client throw in both cases, which the poll must report as pending, not as a refusal.
  for (const away of ['POST /login/oauth/access_token', 'GET /user']) {
    github.onRequest = (request) =>
      request === away ? new Response(null, { status: 502 }) : undefined;
    expect(await poll(flow)).toEqual({ pending: true });
  }
  github.onRequest = () => undefined;
  expect(await poll(flow)).toMatchObject({ connected: true });
});

it('the service gives credentials only for repositories that both the account and the GitHub App can access', async () => {
  // The capital letter differs from the name under which the repository was created. The answer
  // repeats the spelling of the request.
  const shop = { kind: 'repository', full_name: 'Ada/shop' };
  expect(await credential(shop)).toBe('GITHUB_CONNECTION_REQUIRED');
  await connect();
  const given = await credential(shop);
  expect(given).toMatchObject({ github_login: 'ada', repository_full_name: 'Ada/shop' });
  expect(await credential(shop, 'read', 'another')).toBe('AUTHENTICATION_REQUIRED');
  expect(await credential({ ...shop, repository_id: '1' })).toBe('REPOSITORY_UNAVAILABLE');
  // Inserted into `/repos/${fullName}`, this name would lead to `/user` once the URL is
  // normalized, so it has to be rejected as a name.
  expect(await credential({ kind: 'repository', full_name: '../user' })).toBe('invalid_request');
  expect(await credential({ kind: 'project', project_id: 'proj_1' })).toBe('ACCESS_DENIED');
  expect(await credential({ kind: 'setup', github_user_id: 8 })).toBe('GITHUB_CONNECTION_REQUIRED');
  expect(await credential({ kind: 'setup', github_user_id: 7 })).toHaveProperty('password');
  github.withheld.add('ada/shop');
  expect(await credential(shop)).toBe('REPOSITORY_UNAVAILABLE');
  // The hook after each test doesn't do this, so the repository would stay inaccessible in later
  // tests.
  github.withheld.clear();
});

it('a project uses the new URL of its GitHub repository after the repository was renamed', async () => {
  const identity = {
    provider: 'github',
    provider_host: 'github.com',
    provider_repository_id: '100',
    repository_full_name: 'ada/shop',
    visibility: 'private',
    canonical_clone_url_hash: 'x',
  };
  const project = await ann.json<{ id: string }>('POST', '/projects', {
    name: 'shop',
    project_origin: 'imported',
    source_provider: 'github',
    checkout: createTestCheckout('laptop', 'shop'),
    repository: identity,
  });
  const path = '/agents/sidecar/runtimes/repository-session';
  const ask = async (phase: string) => {
    const target = { kind: 'project', project_id: project.id };
    const headers = { 'X-Vostrel-Runtime-Token': 'proof' };
    return (await ann.request('POST', path, { target, phase }, headers)).json();
  };
  expect(await ask('prepare')).toMatchObject({ detail: { code: 'GITHUB_CONNECTION_REQUIRED' } });
  await connect();
  const found = { provider: 'github', provider_login: 'ada', role: 'host' };
  const urlOf = (name: string) => `https://github.com/ada/${name}.git`;
  expect(await ask('prepare')).toMatchObject({
    repository_context: { ...found, canonical_url: urlOf('shop') },
  });
  expect(await ask('credential')).toMatchObject({ username: 'x-access-token' });
  const repository = github.repositories.get('ada/shop');
  // Only the name changes, while the repository keeps its ID. The project still stores `ada/shop`,
  // so the new URL has to come from GitHub.
  if (repository) repository.full_name = 'ada/store';
  expect(await ask('prepare')).toMatchObject({
    repository_context: { ...found, canonical_url: urlOf('store') },
  });
  if (repository) repository.full_name = 'ada/shop';
});

it('a GitHub token is renewed only after its reported validity has ended, and is discarded if GitHub refuses it', async () => {
  const setup = { kind: 'setup', github_user_id: 7 };
  github.secondsToLive = 15 * 60;
  const begin = Date.now();
  await connect();
  const first = await credential(setup);
  if (typeof first === 'string') throw new Error(first);
  // The token lives 15 minutes but is reported to expire 10 minutes early, which leaves just under
  // 5.
  const minutes = (Date.parse(first.expires_at) - Date.now()) / 60_000;
  expect(minutes).toBeGreaterThan(4);
  expect(minutes).toBeLessThanOrEqual(5);
  expect(await credential(setup)).toMatchObject({ password: first.password });

  // At 4.9 minutes, about 10.1 remain, so no renewal is due. At 5.1, only 9.9 remain, but the
  // token was given out 0.2 minutes earlier, and a token in use is kept until 2 minutes remain. At
  // 8, the last handout is 2.9 minutes ago, so the 10-minute limit applies again and the token is
  // renewed.
  for (const [minute, isSame] of [
    [4.9, true],
    [5.1, true],
    [8, false],
  ] as const) {
    // Fakes only the date. Real timers keep running, so requests and their timeouts work as usual.
    vi.useFakeTimers({ toFake: ['Date'], now: begin + minute * 60_000 });
    const given = await credential(setup);
    expect((given as typeof first).password === first.password).toBe(isSame);
  }
  vi.useRealTimers();

  await ann.request('DELETE', '/github/connection');
  // Nine minutes is below the 10-minute limit, so the first request renews the token at once.
  // Reconnecting has also cleared the time of the last handout, which the faked clock had put in
  // the future and which would have prevented this.
  github.secondsToLive = 9 * 60;
  await connect();
  // Both requests must end up with the same token. A second renewal would invalidate the token
  // that the first request had received.
  const [one, other] = await Promise.all([credential(setup), credential(setup)]);
  expect(one).toHaveProperty('password');
  expect(other).toMatchObject({ password: (one as typeof first).password });
  expect(github.tokens.has((one as typeof first).password)).toBe(true);

  github.tokens.clear();
  const shop = { kind: 'repository', full_name: 'ada/shop' };
  github.onRequest = (request) =>
    request.includes('oauth') ? Response.json({ error: 'bad_refresh_token' }) : undefined;
  expect(await credential(shop)).toBe('GITHUB_CONNECTION_REQUIRED');
  // The connection's row remains, but without tokens. That distinguishes this state from
  // `disconnected`, where there is no row.
  expect(await status()).toMatchObject({ connected: false, state: 'reconnect_required' });
});

it('an account stays connected if the service quits while GitHub renews its token', async () => {
  github.secondsToLive = 9 * 60;
  await connect();
  let hasAnswered = false;
  const renewal = new Promise<void>((resolve) => {
    // Set only after `connect`, which uses the same address to fetch its tokens. Resolving before
    // the delay lets the restart begin while GitHub's answer is still outstanding.
    github.onRequest = async (request) => {
      if (request !== 'POST /login/oauth/access_token') return undefined;
      resolve();
      await new Promise((answer) => setTimeout(answer, 500));
      hasAnswered = true;
      return undefined;
    };
  });
  // Not awaited, because the restart has to happen during this request. Its failure is ignored,
  // since the service may end before it answers.
  credential({ kind: 'setup', github_user_id: 7 }).catch(() => {});
  await renewal;
  await service.restart();
  // GitHub accepts each refresh token only once, so the new one must be stored before the service ends.
  expect(hasAnswered).toBe(true);
  expect(await status()).toMatchObject({ connected: true });
});

/*
 * Tests the integration service together with its real store and project credentials, against a
 * simulated GitHub and a local instance of the cloud service. Both servers are shared by all
 * tests, while each test gets its own home folder. Tests steer the surroundings through shared
 * variables, such as `isLocked`, `isAway` and `caller`, which `open` reads at the time of each
 * call. Calling `open` again acts like a restart of the app: memory is empty, but the files
 * remain.
 */
import { createHash } from 'node:crypto';
import { appendFile, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it as test, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../../../../base/node/remove-folder-fixture';
import { readGitHubAppSettings } from '../../../../../../local/cloud/github/github-app';
import { connectSimulatedAgentRuntime } from '../../../../../../local/cloud/test-clients';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../../local/cloud/test-service';
import { GitHub, isGhInstalled, type User } from '../../../../../../tests/github/github';
import { GitHubConnectionStore } from './connection-store';
import { GitHubConnectError, GitHubIntegrationService } from './github-integration-service';
import { GitHubProjectCredentials } from './project-credentials';

/**
 * These tests run the real `gh`, so they are skipped on computers without it.
 */
const it = test.runIf(isGhInstalled);

let github: GitHub;
let service: TestService;
let ann: TestCaller;
let bob: TestCaller;
let ada: User;
let grace: User;
let home: string;
let caller: TestCaller;
/**
 * Makes the simulated key store throw.
 */
let isLocked = false;
/**
 * Makes requests to the cloud service fail as if the computer were offline.
 */
let isAway = false;
/**
 * What the user does when the browser opens during a sign-in. By default, `ada` approves the code.
 */
let enterCodeOnGitHub: (code: string) => unknown;
/**
 * Records opened pages, provider changes and window focus in their order.
 */
const told: string[] = [];

const PROOF = {
  proof: 'proof',
  runtimeId: 'runtime',
  runtimeGeneration: 1,
  processEpoch: 'first',
  expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
};

beforeAll(async () => {
  github = await GitHub.start();
  [ada, grace] = github.users as [User, User];
  await github.createRepository('ada/shop');
  service = await startTestService(undefined, {
    githubApp: readGitHubAppSettings(github.settings),
  });
  [ann, bob] = [await service.signIn('host'), await service.signIn('collaborator')];
  // The service gets only the digest of the proof. It has to match `PROOF.proof`, which the
  // credentials present later.
  const digest = createHash('sha256').update('proof').digest('hex');
  await connectSimulatedAgentRuntime(service.address, ann.token, 'runtime', [], digest);
});
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'home-'));
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Such variables on the developer's computer could give `gh` another sign-in or configuration
  // than the one in the test's home folder.
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_CONFIG_DIR', 'XDG_CONFIG_HOME']) {
    vi.stubEnv(name, undefined);
  }
  vi.stubEnv('HOME', home);
  await github.signIn(home);
  await appendFile(join(home, '.gitconfig'), '[user]\n\tname = Ada\n\temail = ada@example.com\n');
  [caller, isLocked, isAway] = [ann, false, false];
  enterCodeOnGitHub = (code) => github.devices.set(code, ada);
  told.length = 0;
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // The service outlives the test, so both accounts' connections have to be removed for the next
  // one.
  await Promise.all([ann, bob].map((who) => who.request('DELETE', '/github/connection')));
  await removeFolderWithRetries(home);
});
afterAll(async () => {
  await service.close();
  await github.stop();
});

/**
 * Creates an integration as on one computer. Only the store's folder depends on `computer`; the
 * `gh` sign-in and git's settings come from `home` either way.
 */
function open(computer = home) {
  // Base64 stands for encryption here: it's reversible, yet the saved text no longer contains the
  // token literally.
  const lockable = (text: string) => {
    if (isLocked) throw new Error('The key store is locked.');
    return Buffer.from(text).toString('base64');
  };
  const store = new GitHubConnectionStore(computer, {
    seal: async (secret) => lockable(secret),
    // The call to `lockable` matters only because it throws while the store is locked; its result
    // is just a truthy string.
    open: async (sealed) => lockable(sealed) && Buffer.from(sealed, 'base64').toString(),
  });
  let code = '';
  const backend = {
    apiBaseUrl: service.address,
    // Reads `caller` on each call, so a test can switch accounts in the middle of an operation.
    getAccountId: () => caller.id,
    getAccessToken: async () => caller.token,
    fetch: ((...request: Parameters<typeof fetch>) =>
      isAway ? Promise.reject(new Error('away')) : fetch(...request)) as typeof fetch,
  };
  const credentials = new GitHubProjectCredentials({
    ...backend,
    getRuntimeProof: async () => PROOF,
    listProjects: () => ann.json('GET', '/projects'),
  });
  const integration = new GitHubIntegrationService({
    backend,
    store,
    credentials,
    homeFolder: home,
    onDeviceApproval: ({ userCode }) => {
      code = userCode;
    },
    async openUrl(url) {
      told.push(url);
      await enterCodeOnGitHub(code);
    },
    // Shortens the pauses between the sign-in's attempts to 5 ms.
    wait: () => new Promise((resolve) => setTimeout(resolve, 5)),
    focusWindow: () => told.push('focus'),
    loadPicture: async () => 'data:image/png;base64,',
    isManagedSourceAvailable: async () => true,
    onSourceProviderChanged: (provider) => told.push(provider),
    onDisconnectCommitted: credentials.clear,
  });
  return { integration, credentials, store };
}

const SHOP = { repository: 'ada/shop' };

it('a project can be created if only gh is signed in', async () => {
  const { integration } = open();
  expect(await integration.status()).toMatchObject({
    cli: { installed: true, connected: true, login: 'ada' },
    app: { configured: true, connected: false },
    selected: 'cli',
    projectCreation: { state: 'ready' },
    sourceProvider: 'vostrel',
  });
  await integration.assertProjectCreationReady();
  expect(await integration.commandCredential(SHOP)).toEqual({ token: null });

  // Signs `gh` out. The same integration has to notice this without being reopened.
  await github.signIn(home, null);
  await expect(integration.assertProjectCreationReady()).rejects.toMatchObject({
    code: 'GITHUB_CLI_UNAVAILABLE',
    message: 'Run gh auth login in your terminal, then refresh.',
  });
  expect(await integration.status()).toMatchObject({ projectCreation: { state: 'cli_required' } });
});

it('git commands use the GitHub App from the moment the user authorizes it until the user disconnects it', async () => {
  const { integration } = open();
  // A second computer of the same account, with its own connection file.
  const elsewhere = open(join(home, 'laptop')).integration;
  expect(await elsewhere.repositoryLookupToken('ada/shop')).toBeNull();
  expect(await integration.connect()).toMatchObject({
    app: { connected: true, login: 'ada', avatarUrl: 'data:image/png;base64,' },
    selected: 'app',
  });
  // The order matters: the window gets the focus only after the connection is confirmed.
  expect(told).toEqual(['https://github.com/login/device', 'vostrel', 'focus']);
  const credential = await integration.commandCredential(SHOP);
  expect(credential).toMatchObject({
    token: expect.stringMatching(/^ghu_/),
    managed: true,
    identity: { name: 'ada', email: '7+ada@users.noreply.github.com' },
    repository: { fullName: 'ada/shop' },
  });
  // For the purpose "identity", no token is included, only the name and email for commits.
  const { token: _, ...identity } = await integration.commandCredential({ purpose: 'identity' });
  expect(identity).toEqual({ managed: true, identity: credential.identity });
  expect(await integration.repositoryLookupToken('ada/shop')).toBe(credential.token);

  // The second computer has never connected by itself, but finds the connection through the
  // service.
  expect(await elsewhere.repositoryLookupToken('ada/shop')).toBe(credential.token);
  expect(await open().integration.commandCredential(SHOP)).toMatchObject({ managed: true });

  expect(await integration.disconnect()).toMatchObject({
    app: { connected: false },
    selected: 'cli',
  });
  expect(await integration.commandCredential(SHOP)).toEqual({ token: null });
  // The second computer still expects the App. Its first request fails, so that the user learns of
  // the disconnection, and the next one falls back to `gh`.
  await expect(elsewhere.commandCredential(SHOP)).rejects.toThrow('Reconnect the Vostrel');
  expect(await elsewhere.commandCredential(SHOP)).toEqual({ token: null });
});

it("the GitHub CLI's sign-in can't be used if it belongs to a different account than the connected GitHub App", async () => {
  await github.signIn(home, grace);
  const { integration } = open();
  const { cli, selected } = await integration.connect();
  // The App was authorized as `ada` while `gh` belongs to `grace`, so `gh` is blocked and the
  // message names both.
  expect(cli.blockedReason).toMatch(/signed in as @grace, .* authorized as @ada\./);
  expect(selected).toBe('app');
  await expect(integration.select('cli')).rejects.toThrow('uses the connected GitHub App');
});

it.each([
  [
    'denied',
    (code: string) => github.devices.set(code, 'denied'),
    'GitHub approval was denied or expired. Connect again.',
  ],
  [
    'cancelled',
    (_code: string, cancel: () => void) => cancel(),
    'GitHub authorization was cancelled or timed out.',
  ],
  [
    'another account signs in',
    (code: string) => {
      github.devices.set(code, ada);
      // The approval is valid, but the account changes before the result is saved.
      caller = bob;
    },
    'Your Vostrel account changed. Open GitHub settings again.',
  ],
])('connecting the App explains why it has failed: %s', async (_, meet, reason) => {
  const { integration } = open();
  enterCodeOnGitHub = (code) => meet(code, integration.cancel);
  const failure = await integration.connect().catch((error) => error);
  expect(failure).toBeInstanceOf(GitHubConnectError);
  expect(failure.message).toBe(reason);
  // A failed attempt must leave no connection on the service, neither for the account that started
  // it nor for the other one.
  for (const who of [ann, bob]) {
    expect(await who.json('GET', '/github/connection')).toMatchObject({ connected: false });
  }
  // Connecting again must work, which shows that the failure has released the lock.
  enterCodeOnGitHub = (code) => github.devices.set(code, ada);
  expect(await integration.connect()).toMatchObject({ selected: 'app' });
});

it('git commands can use gh while the key store and the cloud service are unavailable', async () => {
  const { integration } = open();
  const token = 'ghp_savedByAda';
  github.tokens.set(token, { user: ada });
  expect(await integration.connectPat(token)).toMatchObject({ selected: 'pat' });
  expect(await integration.commandCredential()).toEqual({ token });
  // The saved file must not contain the token in readable form.
  const [name = ''] = await readdir(join(home, 'secrets'));
  expect(await readFile(join(home, 'secrets', name), 'utf8')).not.toContain('ghp_');

  await integration.select('cli');
  // From here on, nothing but the local record and `gh` is available.
  [isLocked, isAway] = [true, true];
  expect(await integration.commandCredential(SHOP)).toEqual({ token: null });
  // A reopened integration has no memory of the selection, so it must read "cli" from the file
  // without opening a secret.
  expect(await open().integration.commandCredential(SHOP)).toEqual({ token: null });
  expect(await integration.status()).toMatchObject({ selected: 'cli' });
});

it('a damaged connection file is replaced automatically, unless the user has to reconnect the GitHub App', async () => {
  const { integration, store } = open();
  await integration.syncSourceProvider();
  // The name is derived from the same key that the service builds: its address, a colon and the
  // account's ID.
  const file = store.filename(`${service.address}:${ann.id}`);
  const damage = () => writeFile(file, '{"version":3}');
  await damage();
  expect(await integration.commandCredential(SHOP)).toEqual({ token: null });
  // The damaged content is kept beside the new file.
  expect(await readFile(`${file}.damaged`, 'utf8')).toBe('{"version":3}');
  await integration.connect();
  await damage();
  // The file can't tell that the App was connected, but the service can, so the App is used again.
  expect(await open().integration.commandCredential(SHOP)).toMatchObject({ managed: true });

  await damage();
  isAway = true;
  // Without the service, it's unknown whether the App was connected. The request fails instead of
  // silently using the account of `gh`.
  await expect(open().integration.commandCredential(SHOP)).rejects.toThrow('Reconnect GitHub');
  isAway = false;
  // Simulates GitHub rejecting the App's token; other requests are answered as usual.
  github.onRequest = (request) =>
    request === 'GET /repos/ada/shop' ? new Response(null, { status: 401 }) : undefined;
  await expect(open().integration.commandCredential(SHOP)).rejects.toThrow();
  github.onRequest = () => undefined;
  await damage();
  // GitHub answers normally again, but the rejected connection can't be restored without the user.
  await expect(open().integration.commandCredential(SHOP)).rejects.toThrow('Reconnect GitHub');
  const again = open().integration;
  const { app, cli } = await again.status();
  expect(app).toMatchObject({ configured: true, recovery: 'reconnect' });
  expect(cli).toMatchObject({ connected: true });
  expect(await again.connect()).toMatchObject({ selected: 'app' });
});

it("a request for a GitHub credential fails if the user's GitHub connection changes during the request", async () => {
  const { integration, credentials } = open();
  await integration.connect();
  // Forgetting credentials lets a running request finish, while clearing them makes it fail.
  for (const [change, fails] of [
    [credentials.forget, false],
    [credentials.clear, true],
  ] as const) {
    // Empties the cache, so that the request below has to ask GitHub again and triggers the
    // change.
    credentials.clear();
    github.onRequest = (request) => {
      // Runs the change in the middle of `commandCredential`, while it waits for GitHub's answer
      // about the repository.
      if (request === 'GET /repos/ada/shop') change();
      return undefined;
    };
    const answer = integration.commandCredential(SHOP);
    if (fails) await expect(answer).rejects.toThrow('The GitHub connection changed.');
    else expect(await answer).toMatchObject({ managed: true });
  }
  github.onRequest = () => undefined;
});

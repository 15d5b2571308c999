/*
 * Runs log sharing end to end: a real controller, runtime and consent store talk to a test cloud
 * service, and a bundled collector runs as a separate process. `start` builds one application
 * instance, and the mutable variables below simulate lost connections, a full disk or a change of
 * account while it runs. The tests judge the outcome by the consent that the controller reports,
 * the folders under `sharing`, the running collectors and the files that reach the service.
 */
import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../local/cloud/test-service';
import { eventually } from '../../../tests/eventually';
import { findProcesses } from '../../../tests/find-processes';
import { resolveAccountId } from '../../shared/access-token';
import { DIAGNOSTICS_POLICY } from './consent-record';
import { DiagnosticsApiClient } from './diagnostics-api-client';
import { DiagnosticsConsentController } from './diagnostics-consent-controller';
import { DiagnosticsDeviceIdStore } from './diagnostics-device-id-store';
import { DiagnosticsRuntime } from './diagnostics-runtime';
import { LocalConsentStore } from './local-consent-store';

/**
 * The bundle is built once for all tests, in its own folder, because `folder` is deleted after
 * each test.
 */
let programs: string;
let collectorScript: string;
beforeAll(async () => {
  programs = await mkdtemp(join(tmpdir(), 'sharing-programs-'));
  collectorScript = join(programs, 'collector.mjs');
  // The collector is started as a plain Node.js script, so its TypeScript must be bundled first.
  // The banner defines `require`, which an ES module lacks but bundled CommonJS code may call.
  await build({
    entryPoints: [join(import.meta.dirname, '../../../local/diagnostics-collector/main.ts')],
    bundle: true,
    platform: 'node',
    format: 'esm',
    banner: {
      js: `import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);`,
    },
    outfile: collectorScript,
    logLevel: 'error',
  });
});
afterAll(() => removeFolderWithRetries(programs));

let folder: string;
let service: TestService;
let host: TestCaller;
let token: string | null;
let account: string | null;
/**
 * While this is true, each request of the API client fails as `fetch` does without a connection.
 * That includes the requests that `change` makes.
 */
let isAway: boolean;
/**
 * Makes writes to the local consent store fail. Other files can still be written.
 */
let isDiskFull: boolean;
/**
 * Holds every runtime that `start` has created, so that the clean-up can stop them even if a test
 * fails halfway.
 */
let runtimes: DiagnosticsRuntime[];
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sharing-'));
  service = await startTestService(undefined, { diagnosticsFolder: join(folder, 'arrived') });
  host = await service.signIn('host');
  token = host.token;
  account = host.id;
  isAway = false;
  isDiskFull = false;
  runtimes = [];
});
afterEach(async () => {
  // The runtimes are suspended first, because their collectors use the service and write to the
  // folder that the next steps take away.
  await Promise.all(runtimes.map((runtime) => runtime.suspend()));
  await service.close();
  await removeFolderWithRetries(folder);
});

/**
 * Sets up diagnostic sharing as the application does at its start. Calling it again simulates a restart, because all
 * calls use the same folder.
 */
function start() {
  // `isAway` is read for each request, so a test can cut the connection of an instance that is
  // already running.
  const api = new DiagnosticsApiClient(service.address, (...request) =>
    isAway ? Promise.reject(new TypeError('fetch failed')) : fetch(...request),
  );
  const device = new DiagnosticsDeviceIdStore(folder);
  const runtime = new DiagnosticsRuntime({
    rootFolder: join(folder, 'sharing'),
    captureBoundary: () => {},
    collectorScript,
    scriptRuntime: () => ({ executable: process.execPath, environment: {} }),
    api,
    getDeviceId: device.getDeviceId,
    getAccessToken: async () => token,
    scopeOfToken: (of) => device.accountScope(resolveAccountId(of) ?? ''),
  });
  runtimes.push(runtime);
  const store = new LocalConsentStore(join(folder, 'consent'));
  // The original method is kept before it is replaced. Calling `store.write` inside the
  // replacement would call the replacement again without end.
  const write = store.write.bind(store);
  store.write = (...record) =>
    isDiskFull ? Promise.reject(new Error('The disk is full.')) : write(...record);
  const controller = new DiagnosticsConsentController({
    api,
    device,
    store,
    runtime,
    // Both getters read the variables at each call, so assigning `token` or `account` acts like
    // signing in or out without a restart.
    getAccessToken: () => token,
    getAccountId: () => account,
  });
  // Changes the consent directly at the service, past the controller and the local store, as
  // another computer would. It uses the host's token even if `token` has been changed.
  // `expectedRevision` is the revision on which the change builds, for example 1 after the first
  // consent.
  const change = async (state: 'allowed' | 'denied', expectedRevision: number) =>
    api.set(host.token, await device.getDeviceId(), {
      state,
      policyVersion: DIAGNOSTICS_POLICY,
      expectedRevision,
      changeId: `${state} elsewhere`,
    });
  return { runtime, controller, change };
}

/**
 * A folder that cannot be read, for example because it does not exist yet, counts as empty.
 */
const namesIn = (name: string) => readdir(join(folder, name)).catch(() => []);
/**
 * The script's path lies in a new temporary folder, so collectors of other test runs do not match.
 */
const collectors = () => findProcesses(collectorScript);
const arrived = async () => {
  // Latin-1 maps each byte to one character, so binary content decodes without errors and ASCII
  // words in it can still be found.
  const files = (await namesIn('arrived')).filter((name) => name.endsWith('.otlp'));
  const texts = files.map((name) => readFile(join(folder, 'arrived', name), 'latin1'));
  return (await Promise.all(texts)).join('');
};
/** Logs enough records to fill a batch. The collector would wait a minute before it sent a smaller one. */
const fill = (runtime: DiagnosticsRuntime, word: string) => {
  // 60 records of about 5,000 characters make roughly 300,000 characters.
  for (let index = 0; index < 60; index++) {
    runtime.capture('main', 'none', 'info', `${word} ${'.'.repeat(5000)}`);
  }
};

it('logs are shared from the moment the user allows it until the user turns it off', async () => {
  const { runtime, controller, change } = start();
  // Captured before any consent. The check for `before` further down proves that these records are
  // not sent afterwards.
  fill(runtime, 'before');
  expect(await controller.getConsent()).toMatchObject({ state: 'unset', enabled: false });
  expect(await controller.setConsent(true)).toMatchObject({ state: 'allowed', enabled: true });
  fill(runtime, 'meanwhile');
  await eventually(async () => expect(await arrived()).toContain('meanwhile'));
  expect(await arrived()).not.toContain('before');
  expect(await collectors()).toHaveLength(1);

  isAway = true;
  // The call fails because the service was not told, but sharing must have ended on this computer
  // anyway: the folder and the collector are gone, and the change is marked as pending.
  await expect(controller.setConsent(false)).rejects.toThrow(
    'The cloud service cannot be reached.',
  );
  expect(await namesIn('sharing')).toEqual([]);
  expect(await collectors()).toEqual([]);
  expect(await controller.getConsent()).toMatchObject({ pendingSync: true, enabled: false });
  // This attempt fails because `change` is offline as well, so the service stays at revision 1.
  await change('allowed', 1).catch(() => {});
  isAway = false;
  // The service now holds a newer consent, revision 2, while the local refusal is still waiting.
  // The next start must send the refusal on top of it, which gives revision 3, instead of adopting
  // `allowed`.
  await change('allowed', 1);
  const next = start().controller;
  expect(await next.getConsent()).toMatchObject({ state: 'denied', revision: 3 });
  expect(await next.setConsent(true)).toMatchObject({ state: 'allowed', enabled: true });
});

it('log sharing can be turned off while offline, and the cloud service is told later', async () => {
  const first = start();
  await first.controller.setConsent(true);
  await first.runtime.suspend();
  // Simulates a start without a connection: the account is known, but there is no access token.
  token = null;
  const { controller } = start();
  await expect(controller.getConsent()).rejects.toThrow('Cannot check diagnostic sharing.');
  // Without a token the consent cannot be checked, but that alone must not delete the logs
  // collected so far.
  expect(await namesIn('sharing')).toHaveLength(1);
  expect(await controller.setConsent(false)).toMatchObject({ pendingSync: true, enabled: false });
  expect(await namesIn('sharing')).toEqual([]);
  token = host.token;
  // With the token back, a new start delivers the stored refusal: revision 1 was the consent,
  // revision 2 is the refusal.
  expect(await start().controller.getConsent()).toMatchObject({ state: 'denied', revision: 2 });
});

it('log sharing can be turned off while the disk is full', async () => {
  const { controller } = start();
  await controller.setConsent(true);
  isDiskFull = true;
  const denied = { state: 'denied', enabled: false };
  expect(await controller.setConsent(false)).toMatchObject(denied);
  expect(await controller.getConsent()).toMatchObject(denied);
  expect(await namesIn('sharing')).toEqual([]);
  // Turning sharing on needs a successful write, whereas turning it off above worked without one.
  await expect(controller.setConsent(true)).rejects.toThrow('The disk is full.');
  isDiskFull = false;
  // The refusal could not be written to the local store, so this checks that a restart does not
  // bring the old consent back.
  expect(await start().controller.getConsent()).toMatchObject({ enabled: false });
});

it('log sharing ends if it was turned off on another computer, even if the disk is full', async () => {
  const first = start();
  await first.controller.setConsent(true);
  await first.runtime.suspend();
  await first.change('denied', 1);
  isDiskFull = true;
  const { controller } = start();
  expect(await controller.getConsent()).toMatchObject({ state: 'denied', enabled: false });
  // Asks a second time because the first answer could not be stored, and sharing must still not
  // resume.
  expect(await controller.getConsent()).toMatchObject({ enabled: false });
});

it('the cloud service is told that log sharing was turned off, even if the collected logs cannot be deleted', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime, controller, change } = start();
  await controller.setConsent(true);
  // Stands in for a folder that cannot be deleted: the runtime's `deactivate` rejects.
  const removal = vi.spyOn(runtime, 'deactivate').mockRejectedValue(new Error('No right.'));
  await expect(controller.setConsent(false)).rejects.toThrow('No right.');
  // A change that expects revision 2 succeeds only if the refusal has reached the service as
  // revision 2, after the consent as revision 1.
  expect(await change('allowed', 2)).toMatchObject({ revision: 3 });
  removal.mockRestore();
});

it('log sharing stays off if the user has allowed log sharing only on another computer', async () => {
  const { controller, change } = start();
  // Revision 0 means that the service has no decision yet.
  await change('allowed', 0);
  expect(await controller.getConsent()).toMatchObject({ state: 'unset', enabled: false });
  expect(await namesIn('sharing')).toEqual([]);
});

it('if the user changes the decision about log sharing several times in a row, the last one applies', async () => {
  const { controller } = start();
  // The four calls start without waiting for each other. Each of them reports the final decision,
  // not the one it was given, so even the calls with `true` answer `denied`.
  const answers = await Promise.all([true, false, true, false].map(controller.setConsent));
  expect(answers.map(({ state }) => state)).toEqual(['denied', 'denied', 'denied', 'denied']);
  expect(await collectors()).toEqual([]);
});

it('log sharing ends when another account signs in', async () => {
  const { runtime, controller } = start();
  await controller.setConsent(true);
  const [own] = await namesIn('sharing');
  expect(own).toBeDefined();
  // Only the token changes here, while `account` still names the host. Records captured from now
  // on must not be sent under the host's consent.
  token = (await service.signIn('collaborator')).token;
  // Enough for a full batch, so the empty result at the end is not merely due to a batch that is
  // still waiting.
  fill(runtime, 'of the first');
  controller.cancelRequests();
  expect(await controller.getConsent()).toMatchObject({ state: 'unset' });
  await eventually(async () => expect(await namesIn('sharing')).toEqual([]));
  // Signed out completely: there is neither a token nor an account, and the consent falls back to
  // `unset` at revision 0.
  token = account = null;
  expect(await controller.getConsent()).toMatchObject({ state: 'unset', revision: 0 });
  expect(await arrived()).toBe('');
});

it('shared logs are kept when the application restarts or the collector process crashes', async () => {
  const first = start();
  await first.controller.setConsent(true);
  const [grant] = await namesIn('sharing');
  const [id] = await collectors();
  // Makes sure that there is a process ID. Without one, `process.kill` could end the whole test run.
  if (!id) throw new Error('There is no collector.');
  // SIGKILL cannot be caught, so the collector gets no chance to finish its work, as in a real
  // crash.
  process.kill(id, 'SIGKILL');
  // A different process ID shows that the runtime has started a new collector by itself.
  await eventually(async () => {
    const [next] = await collectors();
    expect(next).toBeDefined();
    expect(next).not.toBe(id);
  });
  fill(first.runtime, 'kept');
  await first.runtime.suspend();
  expect(await collectors()).toEqual([]);
  // Suspending stops the collector but keeps the folder, unlike turning sharing off.
  expect(await namesIn('sharing')).toEqual([grant]);

  const second = start();
  expect(await second.controller.getConsent()).toMatchObject({ enabled: true });
  // The same folder name shows that the second start continued the existing logs instead of
  // opening new ones.
  expect(await namesIn('sharing')).toEqual([grant]);
  await eventually(async () => expect(await arrived()).toContain('kept'));
});

/*
 * Drives a complete `AppUpdater` through downloads, installations and recoveries, with a local
 * HTTP server as the feed and a `sleep` process in the place of the running application. A test
 * publishes a version with `offer`, launches an updater with `start`, and then calls it as a
 * window would. Launches within one test share `mac.folder`, so the journal and archives that one
 * updater leaves behind are what the next one finds. The folder, the answers and the recorded
 * requests are created anew before each test.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdir, readFile, rename } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '../../../tests/eventually';
import type { AppUpdateState } from '../../shared/channels/updates';
import { createFakeDesktopShell } from '../../shell/fake';
import { resolveReleaseConfiguration } from '../release-configuration';
import { AppUpdater, type AppUpdaterOptions } from './app-updater';
import { APPLICATION_ID, MacFolder } from './mac-application-fixture';
import { createFileAppUpdateJournalStore, createMacUpdateJournal } from './update-journal';
import { resolveAppUpdateSupport } from './update-support';

const HEADERS = { Authorization: 'Bearer of-the-user' };
const FEED = '/desktop-updates/staging/latest-mac.json';

let mac: MacFolder;
let answers: Map<string, (request: IncomingMessage, response: ServerResponse) => void>;
/**
 * Holds the requests in order of arrival, including those answered with 404, so that a test can
 * prove that a download happened once or that nothing was requested.
 */
let asked: { url: string; authorization: string | undefined }[];
let address: string;
const server = createServer((request, response) => {
  const { url = '', headers } = request;
  asked.push({ url, authorization: headers.authorization });
  const answer = answers.get(url);
  if (answer) answer(request, response);
  else response.writeHead(404).end();
});
const applications: ChildProcess[] = [];

beforeEach(async () => {
  mac = await MacFolder.create();
  answers = new Map();
  asked = [];
  // Port 0 lets the system pick a free port, which is known only once the server listens. That is
  // why `address` is set afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(async () => {
  // `splice(0)` empties the shared list while it returns the processes, so the next test doesn't
  // try to kill them again.
  for (const application of applications.splice(0)) application.kill();
  // `server.close` waits for open connections to end. Without this line, the response that the
  // stalled download test leaves unfinished could keep the teardown waiting.
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  await mac.remove();
});

/**
 * Publishes a version on the feed, replacing the previous offer. The size and hash come from the
 * intact archive, while `change` alters only the bytes that are sent, so a changed archive
 * contradicts its own feed entry.
 */
async function offer(version: string, change: (archive: Buffer) => Buffer = (archive) => archive) {
  const archive = await readFile(await mac.archive({ version }));
  const file = {
    version,
    url: `Vostrel-${version}.zip`,
    size: archive.length,
    sha512: createHash('sha512').update(archive).digest('base64'),
  };
  answers.set(FEED, (_request, response) => response.end(JSON.stringify(file)));
  answers.set(`/desktop-updates/staging/${file.url}`, (_request, response) =>
    response.end(change(archive)),
  );
}

/** Simulates one start of the installed application. */
async function start(options: Partial<AppUpdaterOptions> = {}) {
  // The install script waits for this process to end before it touches the application. `quit`
  // kills it, which lets the script continue.
  const application = spawn('sleep', ['100']);
  applications.push(application);
  const states: AppUpdateState[] = [];
  const release = {
    ...resolveReleaseConfiguration({ VOSTREL_RELEASE_CHANNEL: 'staging' }),
    appId: APPLICATION_ID,
  };
  const updater = new AppUpdater({
    updates: createFakeDesktopShell().updates,
    support: resolveAppUpdateSupport({
      isDevelopment: false,
      isPackaged: true,
      platform: 'darwin',
      release,
    }),
    currentVersion: (await mac.version()) ?? '',
    release,
    apiBaseUrl: address,
    userDataPath: mac.folder,
    journalStore: createFileAppUpdateJournalStore(mac.folder),
    getRequestHeaders: async () => HEADERS,
    confirmRestart: async () => true,
    processId: application.pid ?? 0,
    quit: () => application.kill(),
    // The updater calls this only 20 seconds after an installation has started. It must not end
    // the test process.
    exit: () => {},
    onStateChanged: (state) => states.push(state),
    appBundlePath: mac.installed,
    // With null here, a finished installation is recognised by `currentVersion` alone.
    readBundleVersion: async () => null,
    // Runs the generated script with bash, so the tests that let it run cover its steps as well as
    // the updater's own code.
    spawnInstallHelper: (script) => spawn('/bin/bash', [script]),
    toolFolders: mac.toolFolders,
    ...options,
  });
  // Waits for the first check too, so a test can look at the resulting state at once.
  await updater.startupCheck();
  return { updater, states };
}

it('AppUpdater downloads a new version from the feed and replaces the old one', async () => {
  await offer('1.3.0');
  const { updater, states } = await start();
  expect(updater.getState()).toMatchObject({ status: 'available', availableVersion: '1.3.0' });
  // Both clicks join the same check. The first to continue starts the download, and the second
  // then sees `downloading` and reports success without requesting the archive again.
  const clicks = await Promise.all([updater.downloadUpdate(), updater.downloadUpdate()]);
  expect(clicks.map(({ success }) => success)).toEqual([true, true]);
  await eventually(() => expect(updater.getState().status).toBe('downloaded'));
  expect(asked.filter(({ url }) => url.endsWith('.zip'))).toEqual([
    { url: '/desktop-updates/staging/Vostrel-1.3.0.zip', authorization: HEADERS.Authorization },
  ]);
  // Checks that the downloaded update stays ready to install when the next check finds the same version.
  await updater.checkForUpdates(false);
  expect(updater.getState()).toMatchObject({ status: 'downloaded', downloadedVersion: '1.3.0' });

  // The second call is refused because the first one sets its flag before it waits for the
  // confirmation.
  const installs = await Promise.all([updater.restartToUpdate(), updater.restartToUpdate()]);
  expect(installs).toEqual([
    { success: true },
    { success: false, error: 'Update restart is already in progress.' },
  ]);
  expect(states.at(-1)?.status).toBe('installing');
  updater.close();
  // The script writes the phase `installed` to the journal before it opens the application, so
  // once this passes, the next start can rely on the journal.
  await eventually(async () => expect(await mac.opened()).toBe('1.3.0'));

  const next = await start();
  // The first state comes from the journal, before the check for updates has reported anything.
  expect(next.states[0]).toMatchObject({
    status: 'up-to-date',
    message: 'Vostrel 1.3.0 is installed.',
  });
  // Neither the backup nor the staged copy may remain beside the application.
  expect(await mac.applications()).toEqual(['Vostrel.app']);
  next.updater.close();
});

it('AppUpdater offers a download again if its archive was truncated or changed', async () => {
  // The first damage makes the archive one byte shorter than the feed says. The second keeps the
  // length but overwrites the first byte, so only the hash can reveal it.
  for (const damage of [
    (archive: Buffer) => archive.subarray(1),
    (archive: Buffer) => Buffer.from(archive).fill(1, 0, 1),
  ]) {
    await offer('1.3.0', damage);
    const { updater } = await start();
    expect(await updater.downloadUpdate()).toMatchObject({ success: false, recoverable: true });
    expect(updater.getState()).toMatchObject({
      status: 'available',
      error: { code: 'update_download_failed' },
    });
    await offer('1.3.0');
    expect(await updater.downloadUpdate()).toMatchObject({ success: true });
    updater.close();
    // Otherwise the second round would recover the finished download of the first, start as
    // `downloaded`, and refuse to download anything.
    await createFileAppUpdateJournalStore(mac.folder).clear();
  }
});

it('AppUpdater cancels a download that receives no more data', async () => {
  await offer('1.3.0');
  const path = '/desktop-updates/staging/Vostrel-1.3.0.zip';
  const whole = answers.get(path);
  const begun = new Promise<void>((resolve) => {
    // Sends a few bytes and never ends the response. The promise resolves once they are written,
    // which shows that the download is under way before the clock moves.
    answers.set(path, (_request, response) => void response.write('begun', () => resolve()));
  });
  const { updater } = await start({ stallTimeoutMs: 60_000 });
  // Only these two functions are faked, after the start is complete, so that network traffic still
  // proceeds in real time. The fake clock stands still until it is advanced, so data that arrives
  // earlier doesn't move the deadline beyond 60 seconds.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const downloading = updater.downloadUpdate();
  await begun;
  vi.advanceTimersByTime(60_000);
  await downloading;
  expect(updater.getState()).toMatchObject({
    status: 'available',
    message: 'Update download failed. Click to try again.',
    error: { code: 'update_download_stalled' },
  });
  if (whole) answers.set(path, whole);
  expect(await updater.downloadUpdate()).toMatchObject({ success: true });
  updater.close();
});

it('AppUpdater offers the downloaded update again if a newer download fails', async () => {
  await offer('1.3.0');
  const { updater } = await start({ confirmRestart: async () => false });
  await updater.downloadUpdate();
  // The newer archive is damaged, so its download fails and the state must fall back to 1.3.0,
  // which is still on disk.
  await offer('1.4.0', (archive) => archive.subarray(1));
  await updater.checkForUpdates(false);
  expect(updater.getState()).toMatchObject({ status: 'available', availableVersion: '1.4.0' });
  await updater.downloadUpdate();
  expect(updater.getState()).toMatchObject({ status: 'downloaded', downloadedVersion: '1.3.0' });
  expect(await updater.restartToUpdate()).toEqual({ success: false, cancelled: true });
  updater.close();

  // Nobody is signed in at this start, so the update can only come from the journal and the
  // archive on disk.
  const next = await start({ getRequestHeaders: async () => null });
  expect(next.updater.getState()).toMatchObject({
    status: 'downloaded',
    message: 'Recovered a downloaded update. Restart to finish installing it.',
  });
  next.updater.close();
});

it('AppUpdater installs the confirmed version even if a newer one is offered', async () => {
  await offer('1.3.0');
  const { updater } = await start({
    async confirmRestart() {
      // Offers and finds 1.4.0 while the confirmation is still open. The user has agreed to 1.3.0,
      // so that is what must be installed.
      await offer('1.4.0');
      await updater.checkForUpdates(false);
      return true;
    },
  });
  await updater.downloadUpdate();
  expect(await updater.restartToUpdate()).toEqual({ success: true });
  updater.close();
  await eventually(async () => expect(await mac.opened()).toBe('1.3.0'));
});

it('AppUpdater checks for updates only while the user is signed in, and never offers an older version', async () => {
  await offer('1.1.0');
  let headers: typeof HEADERS | null = null;
  const { updater } = await start({ getRequestHeaders: async () => headers });
  expect(updater.getState()).toMatchObject({
    status: 'attention',
    message: 'Sign in to receive staging desktop updates.',
  });
  // The missing sign-in is noticed before a request is sent, so the server hears nothing.
  expect(asked).toEqual([]);
  headers = HEADERS;
  await updater.resumeAfterAuthentication();
  expect(updater.getState()).toMatchObject({ status: 'up-to-date', availableVersion: null });
  updater.close();
});

it('AppUpdater restores the old application after an interrupted installation', async () => {
  await offer('1.3.0');
  // The script is never run, and the process ID, 1073741824, is beyond what the system assigns.
  // The journal therefore describes an installation that nobody is carrying out.
  const first = await start({ spawnInstallHelper: () => ({ pid: 2 ** 30 }) });
  await first.updater.downloadUpdate();
  await first.updater.restartToUpdate();
  first.updater.close();
  const journal = await createFileAppUpdateJournalStore(mac.folder).read();
  // Leaves the disk as a script would if it were killed after moving the old application away and
  // before moving the new one in.
  await rename(mac.installed, journal?.backupPath ?? '');

  // The version has to be given, because it can't be read from the bundle while that is still
  // missing.
  const next = await start({ currentVersion: '1.2.0' });
  expect(await mac.version()).toBe('1.2.0');
  expect(next.updater.getState()).toMatchObject({ status: 'downloaded' });
  next.updater.close();
});

it('AppUpdater keeps the backup of the old application if it cannot be restored', async () => {
  const backupPath = join(mac.folder, 'backup');
  await rename(mac.installed, backupPath);
  const journal = { phase: 'installing', targetVersion: '1.3.0', artifactPath: 'gone' } as const;
  // The parent folder doesn't exist, so moving the backup to this path fails. As the archive is
  // missing too, the updater goes on to its cleanup, which must spare the backup.
  const appBundlePath = join(mac.folder, 'ejected', 'Vostrel.app');
  await createFileAppUpdateJournalStore(mac.folder).write(
    createMacUpdateJournal({ ...journal, attempt: 1, backupPath, appBundlePath }),
  );
  const { updater } = await start({ currentVersion: '1.2.0' });
  expect(await readdir(backupPath)).toEqual(['Contents']);
  updater.close();
});

it('AppUpdater does nothing if updates are not supported', async () => {
  const support = resolveAppUpdateSupport({
    isDevelopment: false,
    isPackaged: false,
    platform: 'darwin',
    release: resolveReleaseConfiguration({}),
  });
  const { updater, states } = await start({ support });
  expect(await updater.checkForUpdates(true)).toMatchObject({
    success: false,
    error: 'Auto-update is disabled in development and unpackaged builds.',
  });
  // An unsupported updater sends no request and reports no state, neither at the start nor after a
  // manual check.
  expect([asked, states]).toEqual([[], []]);
});

/*
 * Checks the update button's description on its own, and then the update store against a fake
 * desktop bridge. The store tests set the bridge's answers, follow the updater until its first
 * state has arrived, start an action and look at the resulting status and the number of restart
 * requests. Waiting for the first state matters, because a download remembers the version that is
 * available when it starts.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeDesktopBridge, type FakeBridge } from '../../../bridge/fake-bridge';
import { type AppUpdateState, updateChannels } from '../../../shared/channels/updates';
import { describeUpdatePill } from './describe-update-pill';
import { createUpdateStatusStore } from './update-status';

/**
 * Defaults to an available update from 1.2.0 to 1.3.0, so each test names only what differs.
 */
const stateOf = (changes: Partial<AppUpdateState> = {}): AppUpdateState => ({
  status: 'available',
  supported: true,
  currentVersion: '1.2.0',
  message: '',
  availableVersion: '1.3.0',
  downloadedVersion: null,
  progress: null,
  checkedAt: null,
  retry: null,
  error: null,
  ...changes,
});
/**
 * The message already ends with a period, so the expected tooltips contain it without a second
 * one.
 */
const error = (code: string) => ({ code, message: 'No.', recoverable: true });
const progress = (percent: number) => ({ percent, bytesPerSecond: 0, transferred: 0, total: 0 });
/**
 * `as const` keeps the status a literal type. As a plain string it couldn't be spread into an
 * `AppUpdateState`.
 */
const DOWNLOADED = { status: 'downloaded', downloadedVersion: '1.3.0' } as const;

// Each row holds the changes to the default state, then the expected label, tooltip and action.
it.each<[Partial<AppUpdateState>, string | null, string | null, string | null]>([
  [{ status: 'up-to-date' }, null, null, null],
  [{ status: 'disabled' }, null, null, null],
  [{ status: 'checking', availableVersion: null }, null, null, null],
  [
    { status: 'checking', message: 'Checking for updates...' },
    'Checking',
    'Checking for updates...',
    null,
  ],
  [{}, 'Download', 'Download Vostrel update 1.3.0.', 'download'],
  [
    { error: error('update_download_stalled') },
    'Download failed',
    'Update download failed. No. Click to download again.',
    'download',
  ],
  [
    { status: 'downloading' },
    null,
    'Downloading the latest Vostrel update. You can keep working.',
    null,
  ],
  [
    { status: 'downloading', progress: progress(37.4) },
    '37%',
    'Downloading Vostrel update (37%). You can keep working.',
    null,
  ],
  [
    { status: 'downloading', progress: progress(120) },
    '100%',
    'Downloading Vostrel update (100%). You can keep working.',
    null,
  ],
  [DOWNLOADED, 'Install', 'Install Vostrel update 1.3.0.', 'restart'],
  [
    { ...DOWNLOADED, error: error('update_recovered_previous_attempt') },
    'Retry update',
    'Could not finish installing the update. No. Click to try again.',
    'restart',
  ],
  [{ status: 'attention', message: 'Sign in.' }, 'Update action', 'Sign in.', 'check'],
])('describes the state %j with the label %s', (changes, label, tooltip, action) => {
  const pill = describeUpdatePill({ state: stateOf(changes), actionError: null });
  // A missing button gives three nulls. A button with only an icon also has a null label, so it is
  // the tooltip that tells the two apart.
  expect([pill?.label ?? null, pill?.tooltip ?? null, pill?.action ?? null]).toEqual([
    label,
    tooltip,
    action,
  ]);
});

let fake: FakeBridge;
// Each test gets a new bridge, so answers and recorded requests don't carry over. The default
// answer offers version 1.3.0.
beforeEach(() => {
  fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  fake.answer(updateChannels.getState, () => stateOf());
});
afterEach(() => {
  vi.unstubAllGlobals();
});

const restarts = () =>
  fake.sent.filter(({ channel }) => channel === updateChannels.restartToUpdate.name).length;

it('installs a requested application update even if its “downloaded” event arrives before the response', async () => {
  const updates = createUpdateStatusStore();
  const stop = updates.follow();
  await vi.waitFor(() => expect(updates.getSnapshot().state.status).toBe('available'));
  // Does nothing until the fake runs the download handler below, which replaces it with a function
  // that completes the request.
  let answerDownload = () => {};
  fake.answer(
    updateChannels.downloadUpdate,
    () =>
      new Promise((resolve) => {
        answerDownload = () =>
          resolve({ success: true, state: stateOf({ status: 'downloading' }) });
      }),
  );
  fake.answer(updateChannels.restartToUpdate, () => ({ success: true }));
  const download = updates.downloadUpdate();
  // The event makes the store start the installation, as 1.3.0 is the version that was requested.
  // The answer that follows still says 'downloading' and must not replace the 'installing' state.
  fake.emit(updateChannels.onStateChanged, stateOf(DOWNLOADED));
  answerDownload();
  await download;
  expect(updates.getSnapshot().state.status).toBe('installing');
  expect(restarts()).toBe(1);
  stop();
});

it("does not install an application update automatically if its version isn't the requested one", async () => {
  const updates = createUpdateStatusStore();
  const stop = updates.follow();
  await vi.waitFor(() => expect(updates.getSnapshot().state.status).toBe('available'));
  // The request was made for 1.3.0, but 1.4.0 is what arrives. The store drops the pending
  // installation and leaves the update for the user to install.
  fake.answer(updateChannels.downloadUpdate, () => ({
    success: true,
    state: stateOf({ ...DOWNLOADED, downloadedVersion: '1.4.0' }),
  }));
  await updates.downloadUpdate();
  expect(updates.getSnapshot().state.status).toBe('downloaded');
  expect(restarts()).toBe(0);
  stop();
});

it('offers to install an update again if the restart was declined or has failed', async () => {
  const updates = createUpdateStatusStore();
  fake.answer(updateChannels.getState, () => stateOf(DOWNLOADED));
  const stop = updates.follow();
  await vi.waitFor(() => expect(updates.getSnapshot().state.status).toBe('downloaded'));
  fake.answer(updateChannels.restartToUpdate, () => ({ success: false, cancelled: true }));
  // The second call starts while the first is still running and returns at once, hence the single
  // request. A declined restart has no error, so the button offers "Install" again.
  await Promise.all([updates.restartToUpdate(), updates.restartToUpdate()]);
  expect(restarts()).toBe(1);
  expect(describeUpdatePill(updates.getSnapshot())?.label).toBe('Install');
  fake.answer(updateChannels.restartToUpdate, () => {
    throw new Error('The disk is full.');
  });
  // The thrown error becomes the action's error, which is enough for "Retry update" although the
  // state itself contains none. This also shows that the earlier decline didn't leave restarts
  // blocked.
  await updates.restartToUpdate();
  expect(describeUpdatePill(updates.getSnapshot())?.label).toBe('Retry update');
  stop();
});

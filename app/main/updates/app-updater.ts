/*
 * Checks a feed for new versions, downloads them, and hands a confirmed one to an install script
 * that works after the application has quit. What happens is turned into events for `apply`, which
 * stores the next state, reports it and schedules a retry if the state asks for one. A journal on
 * disk carries a downloaded or half-installed update over to the next start, where `startupCheck`
 * settles it before looking for anything newer. `startupCheck` therefore has to run first, and
 * `close` stops the timers at the end. Flags and a shared promise keep repeated calls from
 * starting the same work twice.
 */
import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { withDeadline } from '../../../base/common/deadline';
import { getErrorMessage } from '../../../base/common/message-of';
import type {
  AppUpdateActionResult,
  AppUpdateRestartResult,
  AppUpdateState,
} from '../../shared/channels/updates';
import type { OfferedUpdate, ShellUpdates, UpdateFeed } from '../../shell';
import type { ReleaseConfiguration } from '../release-configuration';
import {
  cleanupMacUpdateJournalArtifacts,
  pruneOrphanMacInstallDirs,
  type SpawnInstallHelper,
  startMacUpdateInstall,
} from './mac-install';
import {
  classifyUpdateError,
  MANUAL_AUTH_REQUIRED,
  UPDATE_DOWNLOAD_FAILURE_CODE,
  UpdateError,
} from './update-errors';
import {
  createMacUpdateJournal,
  getUpdatesFolder,
  type MacUpdateJournal,
  type UpdateJournalStore,
} from './update-journal';
import {
  createUpdaterState,
  type DownloadedUpdate,
  getNextUpdaterState,
  type UpdateEvent,
  type UpdaterState,
} from './updater-state';

const PERIODIC_UPDATE_CHECK_INTERVAL_MS = 5 * 60 * 1000;
/**
 * Limits the check as a whole, unlike the limit for downloads, which starts again whenever data
 * arrives.
 */
const CHECK_WATCHDOG_TIMEOUT_MS = 45_000;
const DOWNLOAD_STALL_TIMEOUT_MS = 120_000;
/**
 * Must stay below the roughly 30 seconds for which the install script waits for the process to
 * end. Otherwise the script would give up before the exit is forced.
 */
const FORCED_EXIT_MS = 20_000;

/**
 * `checkFailed` recognises a timeout by this exact text, so no other failure should use it.
 */
const CHECK_TIMED_OUT = 'Update check timed out before it completed.';
const NOTHING_TO_INSTALL = 'No downloaded update is ready to install.';
/**
 * The label must be followed by a dot, a hyphen or the end: `1.3.0-beta.2` and `1.3.0-rc` match,
 * while `1.3.0-beta2` doesn't.
 */
const PRERELEASE_UPDATE_VERSION_PATTERN = /-(?:alpha|beta|rc|test|dev|nightly)(?:[.-]|$)/i;

export interface AppUpdaterOptions {
  updates: ShellUpdates;
  /**
   * If `supported` is false, `message` is the reason that refused actions return.
   */
  support: { supported: boolean; message: string };
  currentVersion: string;
  release: ReleaseConfiguration;
  apiBaseUrl: string;
  userDataPath: string;
  journalStore: UpdateJournalStore;
  /**
   * Returns the headers that identify the signed-in account, or null if no user is signed in. Fails while the session
   * can't be renewed.
   */
  getRequestHeaders: () => Promise<Record<string, string> | null>;
  /**
   * Resolves to false if the user declines. The downloaded update then stays ready.
   */
  confirmRestart: () => Promise<boolean>;
  /** The ID of the process that must end before the install script continues. */
  processId: number;
  quit: () => void;
  /**
   * Ends the process if `quit` hasn't done so in time.
   */
  exit: () => void;
  onStateChanged: (state: AppUpdateState) => void;
  /** The path of the application's bundle, or null if it doesn't run from a bundle. */
  appBundlePath: string | null;
  /** Returns the version in the bundle's metadata, which may differ from `currentVersion`. */
  readBundleVersion: () => Promise<string | null>;
  spawnInstallHelper: SpawnInstallHelper;
  toolFolders?: string;
  /** How long a download may receive no data before it fails. */
  stallTimeoutMs?: number;
  /**
   * Replaces `Math.random` for the number that accompanies a failed check, which makes the result
   * repeatable.
   */
  random?: () => number;
}

/**
 * Keeps the installed application up to date. `getNextUpdaterState` calculates the state after each event, and this
 * class does everything else: requests, files and timers.
 */
export class AppUpdater {
  private machine: UpdaterState;
  /**
   * The result of the last completed check, or null if it found nothing. It may be newer than the
   * update already downloaded, which is kept in `machine`.
   */
  private offer: OfferedUpdate | null = null;
  /**
   * Shared by callers that ask while a check is running, and null between checks.
   */
  private checkInFlight: Promise<AppUpdateActionResult> | null = null;
  /**
   * Covers the time from the confirmation prompt until the state becomes `installing`, during
   * which the status alone wouldn't stop a second restart.
   */
  private isRestarting = false;
  private retryTimer: NodeJS.Timeout | undefined;
  private periodicTimer: NodeJS.Timeout | undefined;
  /**
   * Serves as both the message shown and the mark by which `resumeAfterAuthentication` recognises
   * that a check was waiting for a sign-in.
   */
  private readonly missingSignIn: string;

  constructor(private readonly options: AppUpdaterOptions) {
    this.machine = createUpdaterState(options.currentVersion, options.support);
    this.missingSignIn = `Sign in to receive ${options.release.channel} desktop updates.`;
  }

  getState = (): AppUpdateState => this.machine.shown;
  isInstalling = (): boolean => this.getState().status === 'installing';

  /** Finishes or cleans up an earlier installation, then checks for updates now and at regular intervals. */
  async startupCheck(): Promise<void> {
    if (!this.getState().supported) return;
    // Has to come before the check, because a recovered update decides whether a check is needed
    // now.
    await this.reconcileStartupJournal();
    // Skips a turn while a retry is scheduled, since `apply` has set a timer of its own for that.
    // `unref` keeps the interval from holding the process open.
    this.periodicTimer = setInterval(() => {
      if (this.getState().status !== 'retrying') void this.checkForUpdates(false);
    }, PERIODIC_UPDATE_CHECK_INTERVAL_MS).unref();
    if (this.getState().status !== 'downloaded') await this.checkForUpdates(false);
  }

  close(): void {
    clearInterval(this.periodicTimer);
    clearTimeout(this.retryTimer);
  }

  async checkForUpdates(isManual: boolean): Promise<AppUpdateActionResult> {
    const state = this.getState();
    if (!state.supported) return this.refuse(state.message, false);
    // Counts as success without a check, so that a new result can't disturb a running download or
    // installation.
    if (['downloading', 'installing'].includes(state.status)) return { success: true, state };
    // Applied even if a background check is already running, so that a click also counts for the
    // check it joins.
    if (isManual) this.apply({ type: 'check-wanted-by-user' });
    // `runCheck` turns its failures into results, so callers that share the promise all receive
    // the same answer. It is cleared afterwards to let the next call start a new check.
    this.checkInFlight ??= this.runCheck().finally(() => {
      this.checkInFlight = null;
    });
    return this.checkInFlight;
  }

  /** Checks for updates again if the last check failed because no user was signed in. */
  async resumeAfterAuthentication(): Promise<void> {
    const { status, message } = this.getState();
    const hasWaited = status === 'attention' && message === this.missingSignIn;
    if (hasWaited && !this.checkInFlight) await this.checkForUpdates(false);
  }

  async downloadUpdate(): Promise<AppUpdateActionResult> {
    const { supported, status, message } = this.getState();
    if (!supported) return this.refuse(message, false);
    if (status === 'downloading') return { success: true, state: this.getState() };
    if (status !== 'available') return this.refuse('No update is available to download.', false);
    // Checks again before the download, because there may be a newer version by now.
    const check = await this.checkForUpdates(true);
    const checked = this.getState();
    // Of two calls that waited for the same check, the first has already begun the download when
    // the second arrives here. The second returns the successful check instead of downloading
    // again.
    if (!check.success || checked.status === 'downloading') return check;
    if (checked.status !== 'available' || !this.offer) return this.refuse(checked.message, true);

    this.apply({ type: 'download-started' });
    try {
      const update = await this.download(this.offer);
      // Written before the state changes, so that an update shown as downloaded can normally be
      // recovered at the next start.
      await this.persistDownloadedJournal(update);
      this.apply({ type: 'download-finished', update });
      return { success: true, state: this.getState() };
    } catch (failure) {
      const error = classifyUpdateError(failure, UPDATE_DOWNLOAD_FAILURE_CODE);
      this.apply({ type: 'download-failed', error });
      return this.refuse(error.message, error.recoverable);
    }
  }

  async restartToUpdate(): Promise<AppUpdateRestartResult> {
    if (this.isRestarting || this.isInstalling()) {
      return { success: false, error: 'Update restart is already in progress.' };
    }
    if (this.getState().status !== 'downloaded') {
      return { success: false, error: NOTHING_TO_INSTALL };
    }
    // Set before the first `await`, so a second call made right afterwards is refused.
    this.isRestarting = true;
    try {
      if (await this.options.confirmRestart()) return await this.installDownloadedUpdate();
      // Declining is no event, so `apply` isn't involved and the unchanged state is reported here.
      this.options.onStateChanged(this.getState());
      return { success: false, cancelled: true };
    } finally {
      this.isRestarting = false;
    }
  }

  private apply(event: UpdateEvent): void {
    this.machine = getNextUpdaterState(this.machine, event, new Date());
    const state = this.getState();
    this.options.onStateChanged(state);
    // Any event cancels the pending retry, and only a `retrying` state sets a new one. Thus at
    // most one retry is scheduled at a time.
    clearTimeout(this.retryTimer);
    if (state.status !== 'retrying' || !state.retry) return;
    // The state holds a point in time, not a duration. If `nextRetryAt` is 30 seconds ahead, the
    // delay is about 30000; if it has passed, Node fires the timer almost at once.
    const delay = Date.parse(state.retry.nextRetryAt) - Date.now();
    this.retryTimer = setTimeout(() => void this.checkForUpdates(false), delay).unref();
  }

  private refuse = (error: string, recoverable: boolean): AppUpdateActionResult => ({
    success: false,
    recoverable,
    error,
    state: this.getState(),
  });

  /**
   * A feed URL from the release configuration is used as it is, without account headers. Otherwise
   * the feed belongs to the API and needs a signed-in user. The download asks for the feed again,
   * so it doesn't depend on headers fetched for the check.
   */
  private async feed(): Promise<UpdateFeed> {
    const { release, apiBaseUrl, getRequestHeaders } = this.options;
    if (release.productionUpdateFeedUrl) return { url: release.productionUpdateFeedUrl };
    const headers = await getRequestHeaders();
    if (!headers) throw new UpdateError(this.missingSignIn, MANUAL_AUTH_REQUIRED, false);
    return {
      url: `${apiBaseUrl.replace(/\/+$/, '')}/desktop-updates/${release.channel}`,
      headers,
    };
  }

  private async runCheck(): Promise<AppUpdateActionResult> {
    const { updates, currentVersion: version, release } = this.options;
    // On `staging` prereleases are allowed for any version. On `production`, 1.3.0 gets none, but
    // 1.3.0-rc.1 does, so users of a prerelease keep receiving them.
    const allowsPrerelease =
      release.channel !== 'production' || PRERELEASE_UPDATE_VERSION_PATTERN.test(version);
    try {
      // Comes before `check-started`, so a missing sign-in fails without the state first
      // announcing a check.
      const feed = await this.feed();
      this.apply({ type: 'check-started' });
      this.offer = await withDeadline(
        (signal) => updates.check(feed, { version, allowsPrerelease }, signal),
        CHECK_WATCHDOG_TIMEOUT_MS,
        CHECK_TIMED_OUT,
      );
      // Must precede the next event, so that the new state isn't calculated from an archive that
      // has been deleted.
      this.forgetLostDownload();
      this.apply(
        this.offer
          ? { type: 'update-found', version: this.offer.version }
          : { type: 'nothing-found' },
      );
      return { success: true, state: this.getState() };
    } catch (failure) {
      return this.checkFailed(failure);
    }
  }

  private checkFailed(failure: unknown): AppUpdateActionResult {
    const hasTimedOut = getErrorMessage(failure) === CHECK_TIMED_OUT;
    const error = classifyUpdateError(failure, hasTimedOut ? 'update_check_timeout' : undefined);
    // Read before the event is applied. If an update was already waiting, a failed check doesn't
    // matter to the caller and is returned as success.
    const isReady = this.getState().status === 'downloaded';
    const random = (this.options.random ?? Math.random)();
    this.apply({ type: 'check-failed', error, random });
    if (isReady) return { success: true, state: this.getState() };
    const shown = this.getState().error ?? error;
    return this.refuse(shown.message, shown.recoverable);
  }

  /**
   * Changes the state without reporting it. The event that `runCheck` applies directly afterwards
   * does that.
   */
  private forgetLostDownload(): void {
    const { downloaded } = this.machine;
    if (downloaded && !existsSync(downloaded.file)) {
      this.machine = { ...this.machine, downloaded: null };
    }
  }

  /** Downloads an update. Fails if no data arrives for two minutes. */
  private async download(offer: OfferedUpdate): Promise<DownloadedUpdate> {
    const stalled = new AbortController();
    // Starts before the request, so a server that never answers counts as stalled too. Each
    // progress report restarts the full period: a download may take an hour, as long as no single
    // gap reaches the limit.
    const watchdog = setTimeout(() => {
      const message = 'Update download stalled before it completed.';
      stalled.abort(new UpdateError(message, 'update_download_stalled'));
    }, this.options.stallTimeoutMs ?? DOWNLOAD_STALL_TIMEOUT_MS).unref();
    try {
      const file = await this.options.updates.download(
        await this.feed(),
        offer,
        join(getUpdatesFolder(this.options.userDataPath), 'archives'),
        (progress) => {
          watchdog.refresh();
          this.apply({ type: 'download-progressed', progress });
        },
        stalled.signal,
      );
      return { version: offer.version, file };
    } catch (error) {
      // After an abort, the rejection may be a general one. Throwing the reason instead preserves
      // the code `update_download_stalled`.
      throw stalled.signal.aborted ? stalled.signal.reason : error;
    } finally {
      clearTimeout(watchdog);
    }
  }

  private async persistDownloadedJournal({ version, file }: DownloadedUpdate): Promise<void> {
    const { journalStore } = this.options;
    try {
      // A download isn't an attempt to install, so the number is carried over: a journal with
      // attempt 2 stays at 2, and without a journal it is 1.
      const attempt = Math.max(1, (await journalStore.read())?.attempt ?? 1);
      const record = { targetVersion: version, artifactPath: file, attempt };
      await journalStore.write(createMacUpdateJournal({ ...record, phase: 'downloaded' }));
    } catch (error) {
      // Only the recovery at the next start depends on the journal. The update can still be
      // installed in this session, so the download isn't treated as failed.
      console.warn('[updater] failed to persist downloaded update journal', error);
    }
  }

  private async installDownloadedUpdate(): Promise<AppUpdateRestartResult> {
    const { options } = this;
    // Uses the downloaded version, to which the user has agreed, even if a newer one has been offered since.
    const { downloaded } = this.machine;
    if (!downloaded || !options.appBundlePath) {
      return this.refuseInstall('The downloaded update is missing install details.');
    }
    // The attempt rises by one here: a journal with attempt 1 leads to 2, and a missing journal to
    // 1. The script waits for `parentPid`, so it has to be running before the application quits.
    const start = await startMacUpdateInstall({
      targetVersion: downloaded.version,
      artifactPath: downloaded.file,
      appBundlePath: options.appBundlePath,
      applicationId: options.release.appId,
      parentPid: options.processId,
      attempt: Math.max(1, ((await options.journalStore.read())?.attempt ?? 0) + 1),
      workFolder: getUpdatesFolder(options.userDataPath),
      journalStore: options.journalStore,
      spawnInstallHelper: options.spawnInstallHelper,
      toolFolders: options.toolFolders,
    });
    if (!start.success) return this.refuseInstall(start.error);
    this.apply({ type: 'install-started' });
    // Quits a moment later, so that the window still receives the result of this call.
    setImmediate(options.quit);
    setTimeout(options.exit, FORCED_EXIT_MS).unref();
    return { success: true };
  }

  /**
   * Reports the failure both to the caller and as an event, so the state shows it too.
   */
  private refuseInstall(error: string): AppUpdateRestartResult {
    this.apply({ type: 'install-not-started', message: error });
    return { success: false, error };
  }

  private async reconcileStartupJournal(): Promise<void> {
    const { journalStore, userDataPath } = this.options;
    const journal = await journalStore.read();
    await pruneOrphanMacInstallDirs(userDataPath, journal);
    if (!journal) return;
    // Comes before the version is read from the bundle and before anything is cleaned up, as both
    // depend on whether the application is in its place.
    await this.restoreMissingBundle(journal);
    if (journal.phase === 'installed' && (await this.isRunning(journal.targetVersion))) {
      await this.forgetInstallation(journal);
      this.apply({ type: 'install-finished' });
      return;
    }
    const { targetVersion: version, artifactPath: file } = journal;
    // Without its archive the update can't be installed, and one that isn't newer is no longer
    // wanted. In both cases its remains are removed.
    if (!existsSync(file) || !(await this.isNewer(version))) {
      await this.forgetInstallation(journal);
      return;
    }
    // The earlier attempt is over, so the journal returns to `downloaded` and drops the process ID
    // of its script. The error stays, so that the user can still learn why the attempt failed.
    if (journal.phase !== 'downloaded') {
      const { helperPid: _, ...record } = journal;
      await journalStore
        .write(createMacUpdateJournal({ ...record, phase: 'downloaded' }))
        .catch((error) => console.warn('[updater] failed to note a recovered update', error));
    }
    this.apply({ type: 'install-recovered', update: { version, file }, error: journal.error });
  }

  /**
   * Restores the application from its backup if an install script was killed before it had moved the new version into
   * place.
   */
  private async restoreMissingBundle({ backupPath, appBundlePath }: MacUpdateJournal) {
    if (!backupPath || !appBundlePath) return;
    // If both exist, an application is already in place and must not be replaced by the backup.
    if (!existsSync(backupPath) || existsSync(appBundlePath)) return;
    await rename(backupPath, appBundlePath).catch((error) =>
      console.warn('[updater] failed to restore app backup during startup reconciliation', error),
    );
  }

  private async isRunning(version: string): Promise<boolean> {
    const { currentVersion, readBundleVersion } = this.options;
    // The bundle's metadata is read only if the first comparison fails.
    return version === currentVersion || version === (await readBundleVersion());
  }

  private async isNewer(version: string): Promise<boolean> {
    const { default: semver } = await import('semver');
    // `semver.gt` throws for an invalid version, so validity is tested first. With 1.2.0 running,
    // 1.3.0 is newer, while 1.2.0 itself isn't.
    return semver.valid(version) !== null && semver.gt(version, this.options.currentVersion);
  }

  private async forgetInstallation(journal: MacUpdateJournal): Promise<void> {
    const { appBundlePath, backupPath } = journal;
    // If the installed application is missing, the backup is the only copy and must not be deleted.
    if (appBundlePath && backupPath && !existsSync(appBundlePath) && existsSync(backupPath)) return;
    await cleanupMacUpdateJournalArtifacts(journal);
    await rm(journal.artifactPath, { force: true }).catch(() => {});
    // The journal goes last. If the process ends before this, the next start still knows what is
    // left to delete.
    await this.options.journalStore.clear();
  }
}

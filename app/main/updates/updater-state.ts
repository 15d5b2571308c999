/*
 * Computes the updater's state as a pure reducer. `createUpdaterState` builds the first state, and
 * `getNextUpdaterState` derives the following one from the previous state, an event and the
 * current time. The caller must keep the returned state and pass it in with the next event.
 * `shown` changes with the events, while `retries`, `downloaded` and `failure` live beside it, so
 * that an update already on disk can be offered again after a later check or download fails.
 */
import type {
  AppUpdateError,
  AppUpdateProgress,
  AppUpdateState,
} from '../../shared/channels/updates';

/**
 * The ninth consecutive failed check gives up: the first eight each schedule a retry, and then
 * `attempt` is 9.
 */
export const RETRY_MAX_ATTEMPTS = 8;
const FIRST_RETRY_MS = 30_000;
const LONGEST_RETRY_MS = 900_000;

/** An update that was downloaded and can be installed. */
export interface DownloadedUpdate {
  version: string;
  file: string;
}

/** The complete state of the updater. `shown` is the part that the window gets. */
export interface UpdaterState {
  shown: AppUpdateState;
  /** The number of consecutive retries. It is reset by a success, or when the user requests a check. */
  retries: number;
  /** The update that is ready to be installed. It is offered again if a newer one can't be downloaded. */
  downloaded: DownloadedUpdate | null;
  /** Why the last download or installation failed. This is shown until the next attempt, even after further checks. */
  failure: { version: string | null; error: AppUpdateError } | null;
}

export type UpdateEvent =
  | { type: 'check-wanted-by-user' }
  | { type: 'check-started' }
  | { type: 'update-found'; version: string }
  | { type: 'nothing-found' }
  /** `random` is a number from 0 to 1 that varies the delay, so that many computers don't retry at the same time. */
  | { type: 'check-failed'; error: AppUpdateError; random: number }
  | { type: 'download-started' }
  | { type: 'download-progressed'; progress: AppUpdateProgress }
  | { type: 'download-finished'; update: DownloadedUpdate }
  | { type: 'download-failed'; error: AppUpdateError }
  | { type: 'install-started' }
  | { type: 'install-not-started'; message: string }
  | { type: 'install-recovered'; update: DownloadedUpdate; error: string | undefined }
  | { type: 'install-finished' };

/**
 * Stands in where a finished download has no measured figures, for example when an update is
 * offered again.
 */
const COMPLETE_PROGRESS: AppUpdateProgress = {
  percent: 100,
  bytesPerSecond: 0,
  transferred: 0,
  total: 0,
};
/**
 * Spread first in a change, so that details of the previous status disappear; fields listed after
 * it override it.
 */
const NO_DETAILS = { progress: null, retry: null, error: null };

/**
 * The delay doubles from 30 s: 30, 60, 120, 240, 480, then 900 s from the sixth attempt on, where
 * 960 s is capped. `random` then shifts it by up to 20% either way, so attempt 1 gives 24 s for 0,
 * 30 s for 0.5 and 36 s for 1. The shift follows the cap, so a delay can reach 1080 s. Attempts
 * count from 1.
 */
export function retryDelayMs(attempt: number, random: number): number {
  const base = Math.min(FIRST_RETRY_MS * 2 ** (attempt - 1), LONGEST_RETRY_MS);
  return Math.max(1000, Math.round(base + base * 0.2 * (2 * random - 1)));
}

export const createUpdaterState = (
  currentVersion: string,
  support: { supported: boolean; message: string },
): UpdaterState => ({
  shown: {
    ...NO_DETAILS,
    ...support,
    status: support.supported ? 'idle' : 'disabled',
    currentVersion,
    availableVersion: null,
    downloadedVersion: null,
    checkedAt: null,
  },
  retries: 0,
  downloaded: null,
  failure: null,
});

/**
 * Returns the updater's next state after an event. It has no side effects: the caller sends requests, writes files and
 * sets timers.
 */
export function getNextUpdaterState(
  state: UpdaterState,
  event: UpdateEvent,
  now: Date,
): UpdaterState {
  const { shown, downloaded } = state;
  // Ignores all events during an installation, for example the result of a check that was still running.
  if (shown.status === 'installing') return state;
  const checkedAt = now.toISOString();
  // Fields of `shown` that `changes` omits keep their old values. `checkedAt` becomes the current
  // time unless `changes` brings its own, which works because `changes` is spread later.
  const show = (
    changes: Partial<AppUpdateState>,
    stateChanges: Partial<UpdaterState> = {},
  ): UpdaterState => ({ ...state, shown: { ...shown, checkedAt, ...changes }, ...stateChanges });
  // A failure belongs to one version: an error stored for 2.1 isn't shown once 2.2 is found.
  const failureOf = (version: string) =>
    state.failure?.version === version ? state.failure.error : null;
  const ready = ({ version }: DownloadedUpdate): Partial<AppUpdateState> => ({
    ...NO_DETAILS,
    status: 'downloaded',
    message: `Update ${version} is ready. Restart to install it.`,
    availableVersion: version,
    downloadedVersion: version,
    progress: COMPLETE_PROGRESS,
    error: failureOf(version),
  });
  // Leaves `retries` as it is; callers that want a fresh count reset it themselves.
  const needAttention = (error: AppUpdateError, message = error.message) =>
    show({ ...NO_DETAILS, status: 'attention', message, error });

  switch (event.type) {
    case 'check-wanted-by-user':
      // Resets the count but doesn't show a check; `check-started` does that. In other statuses,
      // such as `retrying`, the count goes on.
      return ['attention', 'up-to-date'].includes(shown.status) ? { ...state, retries: 0 } : state;

    case 'check-started':
      // The offer to install stays visible while a new check runs.
      if (shown.status === 'downloaded' && downloaded) return show(ready(downloaded));
      return show({ ...NO_DETAILS, status: 'checking', message: 'Checking for updates...' });

    case 'update-found':
      // A version that is already on disk is offered for installation, not for a second download.
      // For another version, `downloaded` stays in the state as a fallback, although
      // `downloadedVersion` is cleared in `shown`.
      if (downloaded?.version === event.version) return show(ready(downloaded), { retries: 0 });
      return show(
        {
          ...NO_DETAILS,
          status: 'available',
          message: `Update ${event.version} is available to download.`,
          availableVersion: event.version,
          downloadedVersion: null,
          error: failureOf(event.version),
        },
        { retries: 0 },
      );

    case 'nothing-found':
      if (downloaded) return show(ready(downloaded), { retries: 0 });
      return show(
        {
          ...NO_DETAILS,
          status: 'up-to-date',
          message: 'You already have the latest version.',
          availableVersion: null,
        },
        { retries: 0 },
      );

    case 'check-failed': {
      const { error } = event;
      // With an update on disk, no retry is scheduled. The stored failure of that update takes
      // precedence over the error of this check.
      if (downloaded) {
        return show({ ...ready(downloaded), error: failureOf(downloaded.version) ?? error });
      }
      if (!error.recoverable) return { ...needAttention(error), retries: 0 };
      const attempt = state.retries + 1;
      if (attempt > RETRY_MAX_ATTEMPTS) {
        const message = 'Update service is still unavailable. Vostrel will check again later.';
        // `retries` stays at the maximum here, so a further failure gives up again at once until
        // the count is reset.
        return needAttention({ ...error, recoverable: false }, message);
      }
      // For example, the third attempt with `random` 0.5 is due 120 s after `now`.
      const nextRetryAt = new Date(now.getTime() + retryDelayMs(attempt, event.random));
      return show(
        {
          status: 'retrying',
          message:
            attempt === 1
              ? 'Update check failed temporarily. Vostrel will retry automatically.'
              : `Update check is still unavailable. Retrying automatically (attempt ${attempt}).`,
          progress: null,
          retry: { attempt, nextRetryAt: nextRetryAt.toISOString() },
          error,
        },
        { retries: attempt },
      );
    }

    case 'download-started':
      // `availableVersion` isn't changed, so it must already be set by `update-found` for the
      // message to name a version.
      return show(
        {
          ...NO_DETAILS,
          status: 'downloading',
          message: `Downloading update ${shown.availableVersion}...`,
          downloadedVersion: null,
        },
        { failure: null },
      );

    case 'download-progressed': {
      const { progress } = event;
      // NaN or infinity, as a division by a zero total would give, is shown as 0.
      const percent = Number.isFinite(progress.percent) ? progress.percent : 0;
      // Keeps the old `checkedAt`, because progress of a download isn't a check.
      return show({
        ...NO_DETAILS,
        status: 'downloading',
        message: `Downloading update ${shown.availableVersion}... ${Math.round(percent)}%`,
        progress: { ...progress, percent },
        checkedAt: shown.checkedAt,
      });
    }

    case 'download-finished': {
      // Keeps the last measured byte counts and sets only the percentage to 100. It has to follow
      // `ready` in the spread below, which would otherwise replace it.
      const progress = { ...(shown.progress ?? COMPLETE_PROGRESS), percent: 100 };
      const next = { downloaded: event.update, retries: 0 };
      return show({ ...ready(event.update), progress }, next);
    }

    case 'download-failed': {
      const { error } = event;
      const failure = { version: shown.availableVersion, error };
      // Falls back to the older update. If 2.0 is on disk and 2.1 fails, `ready` shows 2.0, whose
      // lookup in `failureOf` can't find the new error, so `error` is set explicitly. The failure
      // is stored under 2.1 and reappears when 2.1 is found again.
      if (downloaded) return show({ ...ready(downloaded), error }, { failure });
      if (!error.recoverable) return { ...needAttention(error), retries: 0 };
      const message = 'Update download failed. Click to try again.';
      return show({ ...NO_DETAILS, status: 'available', message, error }, { retries: 0, failure });
    }

    case 'install-started':
      return show({
        ...NO_DETAILS,
        status: 'installing',
        message: 'Restarting Vostrel to install the update.',
      });

    case 'install-not-started': {
      const code = 'update_install_start_failed';
      const error = { code, message: event.message, recoverable: true };
      return show({ error }, { failure: { version: shown.downloadedVersion, error } });
    }

    case 'install-recovered': {
      const code = 'update_recovered_previous_attempt';
      // A missing or empty message means no error, and `failure` is then cleared as well.
      const error = event.error ? { code, message: event.error, recoverable: true } : null;
      const message = 'Recovered a downloaded update. Restart to finish installing it.';
      return show(
        { ...ready(event.update), message, error },
        { downloaded: event.update, failure: error && { version: event.update.version, error } },
      );
    }

    case 'install-finished':
      return show({
        ...NO_DETAILS,
        status: 'up-to-date',
        message: `Vostrel ${shown.currentVersion} is installed.`,
      });
  }
}

/*
 * Computes the updater's next state from the current one and an event, without side effects.
 * `startMachine` gives the first state; the caller passes each result of `stepUpdate` back in with
 * the next event. `shown` is what the user sees, while `downloaded`, `failure` and `retries` carry
 * what later events need. A failed check or download falls back to `downloaded` if there is one.
 * `installing` is final: no event leads out of it.
 */
import type {
  AppUpdateError,
  AppUpdateProgress,
  AppUpdateState,
} from '../../shared/channels/updates';

export const RETRY_MAX_ATTEMPTS = 8;
/**
 * The delay doubles from 30 s to 480 s over attempts 1 to 5. The limit of 900 s applies from
 * attempt 6, which would otherwise give 960 s.
 */
const FIRST_RETRY_MS = 30_000;
const LONGEST_RETRY_MS = 900_000;

/** An update that lies here, ready to be installed. */
export interface DownloadedUpdate {
  version: string;
  file: string;
}

/** All that decides what comes next. */
export interface UpdateMachine {
  shown: AppUpdateState;
  /** In a row; only a success or the user begins anew. */
  retries: number;
  /** What "downloaded" speaks of, and what a newer update that fails leads back to. */
  downloaded: DownloadedUpdate | null;
  /** Why the last download or installation came to nothing. It stands until the next, whatever checks bring. */
  failure: { version: string | null; error: AppUpdateError } | null;
}

export type UpdateEvent =
  | { type: 'check-wanted-by-user' }
  | { type: 'check-started' }
  | { type: 'update-found'; version: string }
  | { type: 'nothing-found' }
  /** The random number, from 0 to 1, keeps many computers from coming back at once. */
  | { type: 'check-failed'; error: AppUpdateError; random: number }
  | { type: 'download-started' }
  | { type: 'download-progressed'; progress: AppUpdateProgress }
  | { type: 'download-finished'; update: DownloadedUpdate }
  | { type: 'download-failed'; error: AppUpdateError }
  | { type: 'install-started' }
  | { type: 'install-not-started'; message: string }
  | { type: 'install-recovered'; update: DownloadedUpdate; error: string | undefined }
  | { type: 'install-finished' };

const WHOLE: AppUpdateProgress = { percent: 100, bytesPerSecond: 0, transferred: 0, total: 0 };
/** What an earlier step has left on show. */
const CLEAN = { progress: null, retry: null, error: null };

/**
 * `attempt` counts from 1. The random part shifts the delay by up to 20% either way, after the
 * limit has been applied: attempt 1 gives 24,000 ms for 0, 30,000 for 0.5 and 36,000 for 1, and
 * attempt 8 can reach 1,080,000.
 */
export function retryDelayMs(attempt: number, random: number): number {
  const base = Math.min(FIRST_RETRY_MS * 2 ** (attempt - 1), LONGEST_RETRY_MS);
  return Math.max(1000, Math.round(base + base * 0.2 * (2 * random - 1)));
}

/**
 * An unsupported build starts as `disabled`. `stepUpdate` doesn't test for that status, so the
 * caller has to hold back checks.
 */
export const startMachine = (
  currentVersion: string,
  support: { supported: boolean; message: string },
): UpdateMachine => ({
  shown: {
    ...CLEAN,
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

/** The next state of the updater, and nothing else: whoever calls sees to feed, files and timers. */
export function stepUpdate(machine: UpdateMachine, event: UpdateEvent, now: Date): UpdateMachine {
  const { shown, downloaded } = machine;
  // Only the end of the process ends it: a check that answers late must not offer it again.
  if (shown.status === 'installing') return machine;
  const checkedAt = now.toISOString();
  // `changes` comes after `checkedAt`, so a case can keep the earlier time. Values that a case
  // doesn't name stay as they were, hence `CLEAN` wherever old progress, retries or errors must
  // go.
  const show = (
    changes: Partial<AppUpdateState>,
    others: Partial<UpdateMachine> = {},
  ): UpdateMachine => ({ ...machine, shown: { ...shown, checkedAt, ...changes }, ...others });
  // Ties a failure to its version: one recorded for 1.4.0 isn't shown beside 1.3.0.
  const failureOf = (version: string) =>
    machine.failure?.version === version ? machine.failure.error : null;
  const ready = ({ version }: DownloadedUpdate): Partial<AppUpdateState> => ({
    ...CLEAN,
    status: 'downloaded',
    message: `Update ${version} is ready. Restart to install it.`,
    availableVersion: version,
    downloadedVersion: version,
    progress: WHOLE,
    error: failureOf(version),
  });
  const needAttention = (error: AppUpdateError, message = error.message) =>
    show({ ...CLEAN, status: 'attention', message, error });

  switch (event.type) {
    case 'check-wanted-by-user':
      // While the status is `retrying`, a request leaves the count alone and so can't prolong the
      // series. Once the series has ended in `attention`, it makes the next failure attempt 1
      // again.
      return ['attention', 'up-to-date'].includes(shown.status)
        ? { ...machine, retries: 0 }
        : machine;

    case 'check-started':
      if (shown.status === 'downloaded' && downloaded) return show(ready(downloaded));
      return show({ ...CLEAN, status: 'checking', message: 'Checking for updates...' });

    case 'update-found':
      // The feed knows only which version runs: it offers again what lies here already.
      if (downloaded?.version === event.version) return show(ready(downloaded), { retries: 0 });
      // `downloaded` stays in the machine although `downloadedVersion` is cleared, so a failed
      // download of this version can return to the older one.
      return show(
        {
          ...CLEAN,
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
          ...CLEAN,
          status: 'up-to-date',
          message: 'You already have the latest version.',
          availableVersion: null,
        },
        { retries: 0 },
      );

    case 'check-failed': {
      const { error } = event;
      if (downloaded) {
        // A reason recorded for this version outranks the error of the check, which is shown but
        // not stored. No retry is planned.
        return show({ ...ready(downloaded), error: failureOf(downloaded.version) ?? error });
      }
      if (!error.recoverable) return { ...needAttention(error), retries: 0 };
      const attempt = machine.retries + 1;
      // `retries` stays at 8 here, so further failures end here too until the count is reset, for
      // example by a successful check.
      if (attempt > RETRY_MAX_ATTEMPTS) {
        const message = 'Update service is still unavailable. Vostrel will check again later.';
        return needAttention({ ...error, recoverable: false }, message);
      }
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
      // The version in the message comes from an earlier `update-found`. `downloaded` survives
      // until the new download has finished.
      return show(
        {
          ...CLEAN,
          status: 'downloading',
          message: `Downloading update ${shown.availableVersion}...`,
          downloadedVersion: null,
        },
        { failure: null },
      );

    case 'download-progressed': {
      const { progress } = event;
      const percent = Number.isFinite(progress.percent) ? progress.percent : 0;
      return show({
        ...CLEAN,
        status: 'downloading',
        message: `Downloading update ${shown.availableVersion}... ${Math.round(percent)}%`,
        progress: { ...progress, percent },
        checkedAt: shown.checkedAt,
      });
    }

    case 'download-finished': {
      // Keeps the byte counts that were last reported; `WHOLE` stands in if there was no progress
      // report.
      const progress = { ...(shown.progress ?? WHOLE), percent: 100 };
      const next = { downloaded: event.update, retries: 0 };
      return show({ ...ready(event.update), progress }, next);
    }

    case 'download-failed': {
      const { error } = event;
      const failure = { version: shown.availableVersion, error };
      // If 1.4.0 fails while 1.3.0 lies ready, 1.3.0 is shown with the error at first. The next
      // `check-started` clears it, since `failure` names 1.4.0, and it returns when 1.4.0 is found
      // again.
      if (downloaded) return show({ ...ready(downloaded), error }, { failure });
      if (!error.recoverable) return { ...needAttention(error), retries: 0 };
      const message = 'Update download failed. Click to try again.';
      return show({ ...CLEAN, status: 'available', message, error }, { retries: 0, failure });
    }

    case 'install-started':
      // From here on even `install-not-started` has no effect, so this event must be sent only
      // once the installation has really begun.
      return show({
        ...CLEAN,
        status: 'installing',
        message: 'Restarting Vostrel to install the update.',
      });

    case 'install-not-started': {
      const code = 'update_install_start_failed';
      const error = { code, message: event.message, recoverable: true };
      // Changes the error alone: the status still offers the downloaded update, and later checks
      // find the reason through `failure`.
      return show({ error }, { failure: { version: shown.downloadedVersion, error } });
    }

    case 'install-recovered': {
      const code = 'update_recovered_previous_attempt';
      const error = event.error ? { code, message: event.error, recoverable: true } : null;
      const message = 'Recovered a downloaded update. Restart to finish installing it.';
      // Without an error, `failure` becomes null as well. The message lasts until a check shows
      // the usual one from `ready`.
      return show(
        { ...ready(event.update), message, error },
        { downloaded: event.update, failure: error && { version: event.update.version, error } },
      );
    }

    case 'install-finished':
      return show({
        ...CLEAN,
        status: 'up-to-date',
        message: `Vostrel ${shown.currentVersion} is installed.`,
      });
  }
}

/*
 * Keeps the updater's last known state together with the error of the user's last action. States
 * arrive from two sides, as events of the main process and as responses to actions, and most of
 * the logic keeps a late response from overwriting a newer event. A download also records the wish
 * to install, which `show` fulfils once the matching version is downloaded. Nothing arrives by
 * event until `follow` is called, and its result must be called to stop.
 */
import type { AppUpdateActionResult, AppUpdateState } from '../../../shared/channels/updates';
import { getAppUpdatesApi } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';

export interface UpdateStatus {
  state: AppUpdateState;
  actionError: string | null;
}

/**
 * The initial state, which remains if there is no updater API, as the actions and `follow` then do
 * nothing.
 */
const unavailableUpdateState: AppUpdateState = {
  status: 'disabled',
  supported: false,
  currentVersion: 'web',
  message: 'Auto-update is only available in the packaged desktop app.',
  availableVersion: null,
  downloadedVersion: null,
  progress: null,
  checkedAt: null,
  retry: null,
  error: null,
};

/**
 * Only a downloaded update can be shown as installing. Any other state is returned unchanged.
 */
const toInstallingUpdateState = (state: AppUpdateState): AppUpdateState =>
  state.status === 'downloaded'
    ? {
        ...state,
        status: 'installing',
        message: 'Restarting Vostrel to install the update.',
        progress: null,
        retry: null,
        error: null,
      }
    : state;

/**
 * Falls back to the second argument for thrown values that aren't errors, and for errors with an
 * empty message.
 */
const messageOfFailure = (error: unknown, otherwise: string) =>
  (error instanceof Error && error.message) || otherwise;

/** Creates the state of the application's updater, with the actions that the user can start. */
export function createUpdateStatusStore() {
  const store = createSnapshotStore<UpdateStatus>({
    state: unavailableUpdateState,
    actionError: null,
  });
  /**
   * The version to install as soon as it is downloaded, because the user has clicked on "Download". If `version` is
   * null, any version is installed.
   */
  let pendingInstall: { version: string | null } | null = null;
  // True from the start of a restart request until its outcome is published. Blocks a second
  // request and keeps a download's response from replacing the 'installing' state.
  let isRestarting = false;

  const current = () => store.getSnapshot().state;
  const setError = (actionError: string | null) =>
    store.publish((status) => ({ ...status, actionError }));

  function show(state: AppUpdateState): void {
    store.publish((status) => ({ ...status, state }));
    if (state.status !== 'downloaded' || !pendingInstall) return;
    const { version } = pendingInstall;
    // Cleared before the comparison, so one click leads to at most one automatic installation. If
    // 1.3.0 was requested and 1.4.0 is downloaded, the wish is dropped and the user has to click
    // "Install".
    pendingInstall = null;
    if (version === null || version === state.downloadedVersion) void restartToUpdate();
  }

  const showError = ({ success, recoverable, error }: AppUpdateActionResult) => {
    // Ignores recoverable errors, because the updater's state already contains them.
    if (!success && error && !recoverable) setError(error);
  };

  async function checkForUpdates(): Promise<void> {
    const updatesApi = getAppUpdatesApi();
    if (!updatesApi) return;
    setError(null);
    const response = await updatesApi.checkForUpdates();
    showError(response);
    show(response.state);
  }

  async function downloadUpdate(): Promise<void> {
    const updatesApi = getAppUpdatesApi();
    if (!updatesApi) return;
    setError(null);
    // Set before the request is sent, because the "downloaded" event may arrive before the
    // response.
    pendingInstall = { version: current().availableVersion };
    try {
      const response = await updatesApi.downloadUpdate();
      if (!response.success) pendingInstall = null;
      showError(response);
      // The download may have finished before this response arrived, so the response must not replace a newer state.
      const { status } = current();
      // For example, a 'downloading' response is dropped if the state is already 'downloaded'.
      const isLate =
        status === 'installing' ||
        (status === 'downloaded' && response.state.status !== 'downloaded');
      if (!isRestarting && !isLate) show(response.state);
    } catch (error) {
      pendingInstall = null;
      setError(messageOfFailure(error, 'Update download failed.'));
    }
  }

  async function restartToUpdate(): Promise<void> {
    const updatesApi = getAppUpdatesApi();
    if (!updatesApi || isRestarting) return;
    isRestarting = true;
    const before = current();
    // Shown before the main process answers, so the button reacts to the click immediately.
    store.publish({ state: toInstallingUpdateState(before), actionError: null });
    try {
      // Turns a rejection into an unsuccessful result, so that declined and failed restarts share
      // the path below.
      const response = await updatesApi
        .restartToUpdate()
        .catch((error) => ({ success: false, error: messageOfFailure(error, before.message) }));
      if (response.success) return;
      // The 'installing' state was only assumed here, so the real one is read again. If that fails
      // too, the state from before the click is restored.
      const state = await updatesApi.getState().catch(() => before);
      store.publish({ state, actionError: response.error ?? null });
    } finally {
      isRestarting = false;
    }
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    checkForUpdates,
    downloadUpdate,
    restartToUpdate,
    follow(): () => void {
      const updatesApi = getAppUpdatesApi();
      if (!updatesApi) return () => {};
      // Unsubscribing doesn't cancel the initial `getState` request, so this flag discards an
      // answer that arrives after the caller has stopped.
      let isFollowing = true;
      const unsubscribe = updatesApi.onStateChanged((state) => {
        // A new state from the updater supersedes whatever the last action reported.
        setError(null);
        show(state);
      });
      updatesApi.getState().then(
        (state) => isFollowing && show(state),
        () => {
          const message = 'Failed to read the current update status.';
          if (isFollowing) show({ ...unavailableUpdateState, message });
        },
      );
      return () => {
        isFollowing = false;
        unsubscribe();
      };
    },
  };
}

export type UpdateStatusStore = ReturnType<typeof createUpdateStatusStore>;

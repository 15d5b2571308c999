/*
 * Holds the account's preferences in a snapshot store and decides which responses may replace
 * them. `begin` starts with a first load, retries in the background until real preferences have
 * arrived, and then saves those that an earlier window left behind. Loads and saves may overlap,
 * so each takes a fence over the shared counters before its request and adopts the response only
 * if they are unchanged afterwards. Ending a session raises `session`, so responses still under
 * way are no longer adopted.
 */
import { withDeadline } from '../../../../base/common/deadline';
import { createFence } from '../../../../base/common/fence';
import { getErrorMessage } from '../../../../base/common/message-of';
import { getRetryDelayMs } from '../../../../base/common/retry-delay';
import { wait } from '../../services/cloud/wait';
import { ApiResponseError } from '../../services/session/api-error';
import { authApi } from '../../services/session/auth-api';
import type {
  UserPreferences,
  UserPreferencesResponse,
  UserPreferencesState,
} from '../../services/session/user-preferences';
import { createSnapshotStore } from '../../services/snapshot-store';
import { loadPreferencesWithRetry } from './load-preferences';
import { readUnsavedPreferences, storePreferencesLocally } from './unsaved-defaults';

const SAVE_TIMEOUT_MS = 30_000;

export const defaultUserPreferences: UserPreferences = {
  default_model_selection: { provider: 'openai', model_id: 'openai_gpt_6_1_sol' },
  default_coding_agent: 'codex',
  wallet_enabled: false,
  onboarding_completed: true,
  work_profile: null,
  goal: null,
};

type HeldPreferences = Omit<UserPreferencesState, 'refreshPreferences' | 'savePreferences'>;

const UNRESOLVED: HeldPreferences = {
  preferences: defaultUserPreferences,
  isPersisted: false,
  isSavedCopy: false,
  isLoading: false,
  hasResolved: false,
  error: null,
  isUsingFallback: true,
};

/** Creates the store for the preferences of the signed-in account. */
export function createPreferencesStore() {
  const { publish, getSnapshot, subscribe } = createSnapshotStore(UNRESOLVED);
  let session = 0;
  // `adoptions` rises with each response that is put into the store, `saves` only with saved
  // changes. A foreground refresh checks `saves`, so another refresh that finishes first doesn't
  // make it drop its own response.
  let adoptions = 0;
  let saves = 0;
  let runningOperations = 0;
  /** The preferences that the user has changed in this window. */
  let savedHere: Partial<UserPreferences> = {};

  function adopt({
    preferences,
    is_persisted,
    isSavedCopy = false,
  }: UserPreferencesResponse): void {
    adoptions++;
    publish((current) => ({
      ...current,
      preferences,
      isPersisted: is_persisted,
      isSavedCopy,
      hasResolved: true,
      error: null,
      isUsingFallback: false,
    }));
  }

  // Counts overlapping operations, so that `isLoading` only turns false when the last one ends.
  async function whileLoading<Result>(operation: () => Promise<Result>): Promise<Result> {
    const isSameSession = createFence(() => session);
    const count = (change: number) => {
      runningOperations += change;
      publish((current) => ({ ...current, isLoading: runningOperations > 0 }));
    };
    count(1);
    try {
      return await operation();
    } finally {
      // Ending a session sets the count to 0. If an operation from before then still subtracted 1,
      // the count would be -1, and the next session's first operation would raise it to 0 and not
      // appear as loading.
      if (isSameSession()) count(-1);
    }
  }

  const load = () => loadPreferencesWithRetry(authApi.getMyPreferences);

  const refreshPreferences: UserPreferencesState['refreshPreferences'] = async ({
    background = false,
  } = {}) => {
    if (background) {
      const isNewest = createFence(
        () => session,
        () => adoptions,
      );
      const response = await load();
      // A copy saved on this device must not replace preferences that have already been loaded.
      const canReplace = !response.isSavedCopy || getSnapshot().isUsingFallback;
      if (canReplace && isNewest()) adopt(response);
      return response;
    }
    const isNewest = createFence(
      () => session,
      () => saves,
    );
    return whileLoading(async () => {
      try {
        const response = await load();
        if (isNewest()) adopt(response);
        return response;
      } catch (failure) {
        if (isNewest()) {
          // Returns to the defaults even if preferences had been loaded before, whereas a failed
          // background refresh leaves the store unchanged. `isLoading` stays true because this
          // operation is still counted; `whileLoading` updates it right afterwards.
          publish({
            ...UNRESOLVED,
            isLoading: true,
            hasResolved: true,
            error: getErrorMessage(failure),
          });
        }
        throw failure;
      }
    });
  };

  const savePreferences: UserPreferencesState['savePreferences'] = (changes) => {
    const isSameSession = createFence(() => session);
    return whileLoading(async () => {
      const response = await withDeadline(
        (signal) => authApi.updateMyPreferences(changes, signal),
        SAVE_TIMEOUT_MS,
        'Saving preferences timed out. Try again.',
      );
      if (isSameSession()) {
        // Makes a foreground refresh that is still running drop its older response. `adopt` does
        // the same for background refreshes.
        saves++;
        savedHere = { ...savedHere, ...changes };
        adopt(response);
      }
      return response;
    });
  };

  /**
   * Saves the preferences that an earlier window could not save. If the cloud service can't be reached, the application
   * tries again after its next start.
   */
  async function saveUnsavedDefaults(): Promise<void> {
    const defaults = readUnsavedPreferences();
    if (!defaults) return;
    // Writes the preferences back unchanged, which yields the function that deletes them.
    const forget = storePreferencesLocally(defaults);
    try {
      // `savedHere` comes last, so a change made in this window wins over an older unsaved value.
      await savePreferences({ ...defaults, ...savedHere });
      forget();
    } catch (failure) {
      // A status such as 422 means that the service refused the preferences, so they aren't kept
      // for another attempt. After a 503 or a timeout, they stay stored.
      if (failure instanceof ApiResponseError && failure.status < 500) forget();
    }
  }

  return {
    getSnapshot,
    subscribe,
    refreshPreferences,
    savePreferences,
    /**
     * Starts loading the preferences, and retries until that succeeds. Returns a function that stops this and clears
     * the preferences, for example at logout.
     */
    begin(): () => void {
      const isSameSession = createFence(() => session);
      const loadUntilSuccessful = async () => {
        await refreshPreferences().catch(() => {});
        // A copy saved on this device counts as missing, so the retries go on until preferences
        // from the service have been adopted.
        const isMissing = () => getSnapshot().isUsingFallback || getSnapshot().isSavedCopy;
        // Repeats failed requests, because the window would otherwise use the default preferences until it is
        // restarted.
        for (let failures = 1; isSameSession() && isMissing(); failures++) {
          await wait(getRetryDelayMs(failures));
          if (isSameSession()) await refreshPreferences({ background: true }).catch(() => {});
        }
        if (isSameSession()) await saveUnsavedDefaults();
      };
      void loadUntilSuccessful();
      return () => {
        session++;
        runningOperations = 0;
        publish(UNRESOLVED);
      };
    },
  };
}

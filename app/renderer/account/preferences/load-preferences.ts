import { withDeadline } from '../../../../base/common/deadline';
import { wait } from '../../services/cloud/wait';
import type { UserPreferencesResponse } from '../../services/session/user-preferences';

const LOAD_TIMEOUT_MS = 30_000;
/** The delays before the second and third attempt to load the preferences. */
const RETRY_DELAYS_MS = [1000, 2000];

const FALLBACK = 'Preferences could not be loaded. Using session-only defaults for this session.';

function preferencesFallbackMessage(failure: unknown): string {
  const reason = failure instanceof Error ? failure.message : 'Failed to load chat preferences.';
  return reason ? `${FALLBACK} ${reason}` : FALLBACK;
}

/** Loads the preferences, in up to three attempts. Rejects with an error message for the user. */
export async function loadPreferencesWithRetry(
  request: (signal: AbortSignal) => Promise<UserPreferencesResponse>,
): Promise<UserPreferencesResponse> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await withDeadline(request, LOAD_TIMEOUT_MS, 'Loading preferences timed out.');
    } catch (failure) {
      const delay = RETRY_DELAYS_MS[attempt];
      if (delay === undefined) {
        throw new Error(preferencesFallbackMessage(failure), { cause: failure });
      }
      await wait(delay);
    }
  }
}

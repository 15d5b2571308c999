/*
 * Asks the service which sign-in providers it offers, and repeats a failed request until one
 * succeeds. Each attempt is logged and replaces the whole list.
 */
import { useEffect, useState } from 'react';
import { retryUntilSuccess } from '../services/retry-until-success';
import { authApi, type LoginProviders } from '../services/session/auth-api';
import { errorForLog, logStructured } from '../services/session/structured-log';
import { API_BASE_URL } from '../services/session/window-settings';

/**
 * After a failed request, both flags are true. `LoginPage` needs the two to tell an empty list
 * from an unknown one.
 */
interface ProviderList extends LoginProviders {
  isLoaded: boolean;
  isUnavailable: boolean;
}

const NONE: ProviderList = { google: false, github: false, isLoaded: true, isUnavailable: false };

const RETRY_MS = 5000;

/** Loads the ways to sign in that the service offers. With `isNeeded` set to false, nothing is requested. */
export function useLoginProviders(isNeeded: boolean): ProviderList {
  const [list, setList] = useState<ProviderList>({ ...NONE, isLoaded: !isNeeded });

  useEffect(() => {
    if (!isNeeded) return;
    const load = async () => {
      const apiBaseUrl = API_BASE_URL;
      logStructured('[login] getProviders:start', { apiBaseUrl });
      try {
        const payload = await authApi.getProviders();
        logStructured('[login] getProviders:success', { apiBaseUrl, payload });
        setList({ ...NONE, google: payload.google, github: payload.github });
      } catch (error) {
        const details = { apiBaseUrl, error: errorForLog(error) };
        logStructured('[login] getProviders:error', details, 'warn');
        setList({ ...NONE, isUnavailable: true });
        // Thrown again so that `retryUntilSuccess` notices the failure. The state set before lets
        // the page show the problem between attempts.
        throw error;
      }
    };
    // React calls the returned function as the effect's cleanup when the page closes or `isNeeded`
    // changes.
    return retryUntilSuccess(load, RETRY_MS);
  }, [isNeeded]);

  return list;
}

/*
 * Wraps the service's endpoints for sign-in, the user's own profile and preferences in one object
 * of small functions. Most of them use `apiJson`, which throws when the service refuses; reading
 * the preferences and signing out use `apiFetch` because they look at the response itself. A
 * profile update and a successful sign-out also change `authSession`, so the rest of the renderer
 * sees the result.
 */
import type { AuthErrorProvider } from '../../../shared/auth-error';
import type { AuthUser } from '../../../shared/channels/auth';
import { readApiError } from './api-error';
import { apiFetch, apiJson, jsonRequest } from './api-fetch';
import { authSession } from './auth-session';
import { isResponseFromOfflineCache } from './offline-read-cache';
import type { UserPreferences, UserPreferencesResponse } from './user-preferences';

export type LoginProviders = Record<AuthErrorProvider, boolean>;

export interface UserAnswer {
  user: AuthUser;
  [field: string]: unknown;
}

/** The service's response with the token for the realtime connection. */
export interface CentrifugoTokenAnswer {
  token: string;
  catalog_channel?: string | null;
  [field: string]: unknown;
}

const PREFERENCES = '/auth/me/preferences';

export const authApi = {
  getProviders: () => apiJson<LoginProviders>('/auth/providers', { skipAuth: true }),

  // Goes out without an access token, as nobody needs to be signed in yet. `startLinkOAuth` sends
  // the token, because it concerns the account that is already signed in.
  startOAuth: (request: object) =>
    apiJson<{ authorization_url: string }>('/auth/oauth/start', {
      ...jsonRequest('POST', request),
      skipAuth: true,
    }),

  startLinkOAuth: (request: object) =>
    apiJson<{ authorization_url: string }>('/auth/oauth/link/start', jsonRequest('POST', request)),

  getLoginMethods: () => apiJson<LoginProviders>('/auth/me/login-methods'),

  me: () => apiJson<UserAnswer>('/auth/me'),

  async updateMe(changes: object): Promise<UserAnswer> {
    const answer = await apiJson<UserAnswer>('/auth/me', jsonRequest('PATCH', changes));
    // Updates the user only if the response is about the user who is signed in now. Another user may have signed in
    // since the request was sent.
    if (answer.user.id === authSession.getState().user?.id) authSession.updateUser(answer.user);
    return answer;
  },

  async getMyPreferences(signal?: AbortSignal): Promise<UserPreferencesResponse> {
    const response = await apiFetch(PREFERENCES, { signal });
    if (!response.ok) throw await readApiError(response);
    // `isSavedCopy` is set after the spread, so a field of that name in the body can't replace it.
    return { ...(await response.json()), isSavedCopy: isResponseFromOfflineCache(response) };
  },

  updateMyPreferences: (changes: Partial<UserPreferences>, signal?: AbortSignal) =>
    apiJson<UserPreferencesResponse>(PREFERENCES, { ...jsonRequest('PUT', changes), signal }),

  // With `skipAuth`, `fetchWithAuth` neither renews a token beforehand nor repeats the request
  // after a 401. Cookies still go along.
  async logout(): Promise<void> {
    const response = await apiFetch('/auth/logout', { method: 'POST', skipAuth: true });
    if (!response.ok) {
      throw new Error(`Authentication logout returned HTTP ${response.status}.`);
    }
    // Reached only if the service has confirmed the sign-out. After a failure the local session
    // stays as it was and the caller gets the error.
    authSession.clear();
  },

  getCentrifugoToken: () =>
    apiJson<CentrifugoTokenAnswer>('/auth/centrifugo-token', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
    }),
};

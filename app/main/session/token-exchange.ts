/*
 * Trades a refresh token for a new access token with one POST to `/auth/refresh`, and turns the
 * outcome into a tagged result. A successful status leads to `handleTokens`, another status to
 * `handleRejection`, and a request that throws becomes a deferred result. The session can end
 * while the request, the body or a write is pending, so `isSessionStillCurrent` is asked again
 * after these waits, and the result is `ended` if it returns false.
 */
import { getErrorMessage } from '../../../base/common/message-of';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import { sendToCloud } from '../../../base/node/cloud-request';
import {
  readTokenRefreshFailure,
  type TokenRefreshFailure,
} from '../../shared/token-refresh-failure';
import { redactUrl } from '../release-configuration';

export interface TokenExchangeOptions {
  apiBaseUrl: string;
  writeRefreshToken: (token: string | null) => Promise<void>;
  fetchImpl?: typeof fetch;
  requestTimeoutMs?: number;
}

/** A temporary failure. */
export interface TemporaryRefreshFailure {
  type: 'deferred';
  failure: string;
  reason: string;
}

export type TokenExchange =
  | { type: 'renewed'; accessToken: string; isReplaced: boolean }
  /** The cloud service no longer accepts the saved session. */
  | { type: 'rejected' }
  | TemporaryRefreshFailure
  /** The session has ended during the request, so the result must be ignored. */
  | { type: 'ended' };

const ENDED: TokenExchange = { type: 'ended' };

/**
 * Both conditions must hold before the saved token is given up. A 401 whose failure is marked as
 * JSON is final, but a 401 without that mark, or a 500, only defers the refresh and leaves the
 * saved token in place.
 */
const isDefinitiveAuthRejection = ({ status, isJson }: TokenRefreshFailure) =>
  isJson && (status === 401 || status === 403);

const deferred = (failure: string, reason: string): TemporaryRefreshFailure => ({
  type: 'deferred',
  failure,
  reason,
});

/** Requests a new access token. Saves the new refresh token, or deletes the saved one if it was rejected. */
export async function exchangeRefreshToken(
  options: TokenExchangeOptions,
  refreshToken: string,
  isSessionStillCurrent: () => boolean,
): Promise<TokenExchange> {
  const { apiBaseUrl, fetchImpl = fetch, requestTimeoutMs = 15_000 } = options;
  const loggedBase = redactUrl(apiBaseUrl);

  // A failed write is logged and not thrown, so the exchange still returns its result. The log
  // entry is skipped if the session has ended by then.
  const save = async (token: string | null, failure: string) => {
    try {
      await options.writeRefreshToken(token);
    } catch (error) {
      if (isSessionStillCurrent()) console.error(failure, getErrorMessage(error));
    }
  };

  const handleRejection = async (response: Response): Promise<TokenExchange> => {
    const rejection = await readTokenRefreshFailure(response);
    // This check comes before the token is cleared below, so that a late answer for an ended
    // session doesn't delete what is stored now.
    if (!isSessionStillCurrent()) return ENDED;
    console.warn('[auth] desktop access-token refresh failed', {
      apiBase: loggedBase,
      ...rejection,
    });
    const { status, detail } = rejection;
    if (!isDefinitiveAuthRejection(rejection)) {
      // For example, a 503 gives the failure `http_503`, with the service's own detail as the
      // reason if it sent one.
      return deferred(
        `http_${status}`,
        detail ?? `Authentication refresh returned HTTP ${status}.`,
      );
    }
    await save(null, '[auth] failed to clear rejected desktop refresh token');
    return isSessionStillCurrent() ? { type: 'rejected' } : ENDED;
  };

  const handleTokens = async (response: Response): Promise<TokenExchange> => {
    let body: Record<string, unknown> | null;
    try {
      body = (await response.json()) as Record<string, unknown> | null;
    } catch {
      if (!isSessionStillCurrent()) return ENDED;
      console.warn('[auth] desktop access-token refresh returned invalid JSON');
      return deferred('invalid_json', 'Authentication refresh returned an invalid response.');
    }
    if (!isSessionStillCurrent()) return ENDED;
    // Valid JSON can still be `null`, so `?.` is needed to end up in the branch for a missing
    // token instead of throwing.
    const accessToken = getTextOrNull(body?.access_token);
    if (!accessToken) {
      console.warn('[auth] desktop access-token refresh returned no access token');
      return deferred('missing_access_token', 'Authentication refresh returned no access token.');
    }
    const replacement = getTextOrNull(body?.refresh_token);
    if (replacement) {
      await save(replacement, '[auth] failed to persist replacement desktop refresh token');
    }
    // `isReplaced` says that the service sent a new refresh token, not that it was stored: it is
    // also true if `save` only logged an error.
    return isSessionStillCurrent()
      ? { type: 'renewed', accessToken, isReplaced: replacement !== null }
      : ENDED;
  };

  let response: Response;
  try {
    const body = { refresh_token: refreshToken };
    const request = { method: 'POST', body, timeoutMs: requestTimeoutMs } as const;
    response = await sendToCloud(apiBaseUrl, '/auth/refresh', request, fetchImpl);
  } catch (error) {
    if (!isSessionStillCurrent()) return ENDED;
    console.warn('[auth] desktop access-token refresh request failed', {
      apiBase: loggedBase,
      error: getErrorMessage(error),
    });
    return deferred('transport_failure', 'Authentication refresh is temporarily unavailable.');
  }
  if (!isSessionStillCurrent()) return ENDED;
  return response.ok ? handleTokens(response) : handleRejection(response);
}

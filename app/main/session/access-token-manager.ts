/*
 * Renews the access token from a saved refresh token, and decides whether a call reuses the held
 * token, waits for a retry or sends a request. `refreshAccessToken` checks the expiry reason, the
 * held token and the retry delay before it hands over to `refresh` through `flight`. `refresh`
 * reads and exchanges the refresh token, and passes the result to `clearRecovery`, `deferRefresh`
 * or `requireReauthentication`. `sessionEpoch` ties a running refresh to its session, so that
 * after `resetForSessionChange` an older refresh ends as 'no_session'.
 */
import { createFence } from '../../../base/common/fence';
import { getErrorMessage } from '../../../base/common/message-of';
import { getRetryDelayMs, jitteredRetryDelayMs } from '../../../base/common/retry-delay';
import { ForcedSingleFlight } from '../../../base/common/single-flight';
import type { SessionRefreshStatus } from '../../shared/channels/auth';
import { SESSION_EXPIRED } from '../../shared/user-messages';
import { redactUrl } from '../release-configuration';
import { createAccessTokenHolder } from './access-token-holder';
import { createRetrySchedule } from './retry-schedule';
import { exchangeRefreshToken, type TemporaryRefreshFailure } from './token-exchange';

export interface AccessTokenManagerOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  setAccessToken: (token: string | null) => void;
  readRefreshToken: () => Promise<string | null>;
  writeRefreshToken: (token: string | null) => Promise<void>;
  fetchImpl?: typeof fetch;
  nowMs?: () => number;
  /** Returns a random number from 0 to 1, which varies the delay before a failed refresh is retried. */
  random?: () => number;
  /** An access token that expires within this time is renewed. */
  refreshSkewMs?: number;
  requestTimeoutMs?: number;
  onAccessTokenChanged?: (token: string, generation: number) => void | Promise<void>;
  onAuthExpired?: (reason: string) => void | Promise<void>;
}

export interface AccessTokenRefreshOutcome {
  status: SessionRefreshStatus;
  /**
   * Null unless the status is 'ok'.
   */
  accessToken: string | null;
  /** In whole seconds. */
  expiresIn: number;
  reauthenticationRequired: boolean;
  reason: string | null;
  /**
   * Null unless the status is 'transient'.
   */
  retryAt: number | null;
  generation: number;
}

export interface AccessTokenManager {
  refreshAccessToken(options?: { force?: boolean }): Promise<AccessTokenRefreshOutcome>;
  /** Lets the next refresh start immediately, despite earlier failures. */
  allowImmediateRefresh(): void;
  /** Returns the current refresh, or null if there is none. Never starts one. */
  getCurrentRefresh(): Promise<unknown> | null;
  getState(): {
    consecutiveFailures: number;
    nextRetryAt: number;
    reauthenticationRequired: boolean;
    reason: string | null;
    generation: number;
    /** Whether the last refresh failed because the saved refresh token couldn't be read. */
    isKeyStoreAway: boolean;
  };
  resetForSessionChange(): void;
}

const WAITING_TO_RETRY = 'Authentication refresh is waiting to retry.';
const KEY_STORE_AWAY = {
  failure: 'refresh_token_storage_unavailable',
  reason: 'Saved session storage is temporarily unavailable.',
};

/**
 * Creates the manager that renews the access token. It sends one request at a time, and repeats it after temporary
 * failures.
 */
export function createAccessTokenManager(options: AccessTokenManagerOptions): AccessTokenManager {
  const {
    readRefreshToken,
    nowMs = Date.now,
    random = Math.random,
    refreshSkewMs = 120_000,
    onAuthExpired = () => {},
  } = options;
  const loggedBase = redactUrl(options.apiBaseUrl);

  const tokenHolder = createAccessTokenHolder(options);
  const flight = new ForcedSingleFlight<AccessTokenRefreshOutcome>(true);
  let isKeyStoreAway = false;
  /** The reason why the user must sign in again, or null while the session is valid. */
  let expiryReason: string | null = null;
  // Increases with each session change. A refresh remembers the number it started with, and gives
  // up once the number differs.
  let sessionEpoch = 0;

  const retries = createRetrySchedule({
    nowMs,
    delayAfter: (failures) => jitteredRetryDelayMs(getRetryDelayMs(failures), random),
    onDue(force) {
      if (expiryReason !== null) return;
      // Calls `refresh` without checking the retry delay, because that delay has just ended.
      // Nobody awaits this promise, so a failure is logged here instead of becoming an unhandled
      // rejection.
      flight
        .run(force, () => refresh(force))
        .catch((error) => {
          console.error('[auth] desktop access-token scheduled refresh failed', {
            apiBase: loggedBase,
            error: getErrorMessage(error),
          });
        });
    },
  });

  const outcome = (
    status: SessionRefreshStatus,
    { token = null, reason = null }: { token?: string | null; reason?: string | null } = {},
  ): AccessTokenRefreshOutcome => ({
    status,
    accessToken: token,
    expiresIn: tokenHolder.secondsLeft(token),
    reauthenticationRequired: status === 'reauth_required',
    reason,
    retryAt: status === 'transient' ? retries.nextRetryAt() : null,
    generation: tokenHolder.generation(),
  });
  const reauthenticate = () => outcome('reauth_required', { reason: expiryReason });
  const waiting = () => outcome('transient', { reason: WAITING_TO_RETRY });

  const clearRecovery = () => {
    retries.clear();
    isKeyStoreAway = false;
    expiryReason = null;
  };

  // Reuses the held token if it stays valid for `refreshSkewMs`. With the default of 120,000 ms, a
  // token with 3,600 seconds left is reused and one with 60 seconds left is not. Reuse also clears
  // earlier failures.
  const reuseFreshToken = () => {
    const token = tokenHolder.validFor(refreshSkewMs);
    if (!token) return null;
    clearRecovery();
    return outcome('ok', { token });
  };

  const deferRefresh = (
    force: boolean,
    { failure, reason }: Omit<TemporaryRefreshFailure, 'type'>,
  ) => {
    // Must come before the outcome is built, because `outcome` takes `retryAt` from the schedule
    // that this call updates.
    const retryAfterMs = retries.postpone(force);
    console.warn('[auth] desktop access-token refresh deferred', {
      consecutiveFailures: retries.consecutiveFailures(),
      failure,
      retryAfterMs,
    });
    return outcome('transient', { reason });
  };

  const requireReauthentication = async (reason: string) => {
    retries.cancel();
    const wasReported = expiryReason !== null;
    // Set before the first `await`, so that calls arriving while `onAuthExpired` runs are already
    // refused. If the session had already expired, the reason is updated but not reported again.
    expiryReason = reason;
    tokenHolder.drop();
    if (!wasReported) await onAuthExpired(reason);
    return outcome('reauth_required', { reason });
  };

  /** Renews the access token. Checks after each `await` whether the session has ended in the meantime. */
  const refresh = async (force: boolean): Promise<AccessTokenRefreshOutcome> => {
    const isSameSession = createFence(() => sessionEpoch);
    // Repeated here because a scheduled retry comes straight from `onDue`, without the checks in
    // `refreshAccessToken`.
    const reusedOutcome = force ? null : reuseFreshToken();
    if (reusedOutcome) return reusedOutcome;
    // Remembered before the read, to tell a session that lost its refresh token from having no
    // session at all. The user is asked to sign in again only if this token was held and is still
    // the current one.
    const heldToken = tokenHolder.current();
    let refreshToken: string | null;
    try {
      refreshToken = await readRefreshToken();
      isKeyStoreAway = false;
    } catch (error) {
      // A read that fails for an ended session must not schedule a retry in the next one.
      if (!isSameSession()) return outcome('no_session');
      isKeyStoreAway = true;
      console.error('[auth] failed to read stored desktop refresh token', getErrorMessage(error));
      return deferRefresh(force, KEY_STORE_AWAY);
    }
    if (!isSameSession()) return outcome('no_session');
    if (!refreshToken) {
      return heldToken && tokenHolder.current() === heldToken
        ? requireReauthentication(
            'Your saved session is no longer available. Please sign in again.',
          )
        : outcome('no_session');
    }

    const exchange = await exchangeRefreshToken(options, refreshToken, isSameSession);
    // Comes before the result is handled, so that a late rejection can't expire a newer session.
    if (exchange.type === 'ended' || !isSameSession()) return outcome('no_session');
    if (exchange.type === 'deferred') return deferRefresh(force, exchange);
    if (exchange.type === 'rejected') return requireReauthentication(SESSION_EXPIRED);
    clearRecovery();
    await tokenHolder.replace(exchange.accessToken, force);
    // The session can end during the renewal itself: the supervisor resets it if the new token
    // belongs to another account. That token must not be returned as 'ok'.
    if (!isSameSession()) return outcome('no_session');
    console.info('[auth] refreshed desktop access token', {
      apiBase: loggedBase,
      replacementRefreshToken: exchange.isReplaced,
    });
    return outcome('ok', { token: exchange.accessToken });
  };

  return {
    async refreshAccessToken({ force = false } = {}) {
      if (expiryReason !== null) return reauthenticate();
      const reusedOutcome = force ? null : reuseFreshToken();
      if (reusedOutcome) return reusedOutcome;
      // No request is sent during the retry delay, even with `force`. An unforced call still gets
      // a token that hasn't expired: one with 60 seconds left is too old for `reuseFreshToken`,
      // but is returned here.
      if (retries.timeToRetry() > 0) {
        const token = force ? null : tokenHolder.validFor(0);
        return token ? outcome('ok', { token }) : waiting();
      }
      // Both conditions are checked again when this callback starts, because an earlier refresh
      // may have failed or expired the session since the checks above.
      return flight.run(force, async () => {
        if (expiryReason !== null) return reauthenticate();
        if (retries.timeToRetry() > 0) return waiting();
        return refresh(force);
      });
    },
    allowImmediateRefresh: retries.clear,
    getCurrentRefresh: () => flight.current(),
    getState: () => ({
      consecutiveFailures: retries.consecutiveFailures(),
      nextRetryAt: retries.nextRetryAt(),
      reauthenticationRequired: expiryReason !== null,
      reason: expiryReason,
      generation: tokenHolder.generation(),
      isKeyStoreAway,
    }),
    // Leaves the access token alone, so the caller has to replace or remove it. Clearing the
    // expiry reason is what allows refreshes again after the user had to sign in.
    resetForSessionChange() {
      sessionEpoch++;
      clearRecovery();
    },
  };
}

import { createFence } from '../../../base/common/fence';
import { messageOf } from '../../../base/common/message-of';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import { ForcedSingleFlight } from '../../../base/common/single-flight';
import { sendToCloud } from '../../../base/node/cloud-request';
import { decodeJwtExpiryMs, isAccessTokenFresh } from '../../shared/access-token';
import type { SessionRefreshStatus } from '../../shared/channels/auth';
import { readRefreshFailure } from '../../shared/refresh-failure';
import { SESSION_EXPIRED } from '../../shared/sentences';
import { redactUrl } from '../release-configuration';

export interface AccessTokenManagerOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  setAccessToken: (token: string | null) => void;
  readRefreshToken: () => Promise<string | null>;
  writeRefreshToken: (token: string | null) => Promise<void>;
  fetchImpl?: typeof fetch;
  nowMs?: () => number;
  /** Uniform between 0 and 1. */
  random?: () => number;
  /** A token counts as fresh while it expires later than this from now. */
  refreshSkewMs?: number;
  retryBaseMs?: number;
  retryMaxMs?: number;
  requestTimeoutMs?: number;
  onAccessTokenChanged?: (token: string, generation: number) => void | Promise<void>;
  onAuthExpired?: (reason: string) => void | Promise<void>;
}

export interface AccessTokenRefreshOutcome {
  status: SessionRefreshStatus;
  accessToken: string | null;
  /** Whole seconds. */
  expiresIn: number;
  reauthenticationRequired: boolean;
  reason: string | null;
  retryAt: number | null;
  generation: number;
}

export interface AccessTokenManager {
  refreshAccessToken(options?: { force?: boolean }): Promise<AccessTokenRefreshOutcome>;
  /** The refresh under way, if any; waiting for it starts none. */
  refreshUnderWay(): Promise<unknown> | null;
  getState(): {
    consecutiveFailures: number;
    nextRetryAt: number;
    reauthenticationRequired: boolean;
    reason: string | null;
    generation: number;
    /** The last refresh could not read what this computer has saved. */
    isKeyStoreAway: boolean;
  };
  resetForSessionChange(): void;
}

const JITTER_RATIO = 0.2;
const WAITING_TO_RETRY = 'Authentication refresh is waiting to retry.';

const isDefinitiveAuthRejection = (status: number) => status === 401 || status === 403;

/** Between 80 and 100 % of the delay, so that many clients do not return at once. */
export function jitteredRetryDelayMs(delayMs: number, random: () => number): number {
  if (delayMs <= 0) return 0;
  const drawn = random();
  const share = Number.isFinite(drawn) ? Math.min(1, Math.max(0, drawn)) : 0;
  const jittered = Math.round(delayMs * (1 - JITTER_RATIO + JITTER_RATIO * share));
  return Math.min(delayMs, Math.max(1, jittered));
}

/** Renews the access token: one request at a time, retried by itself while the trouble may pass. */
export function createAccessTokenManager(options: AccessTokenManagerOptions): AccessTokenManager {
  const {
    apiBaseUrl,
    getAccessToken,
    setAccessToken,
    readRefreshToken,
    writeRefreshToken,
    fetchImpl = fetch,
    nowMs = Date.now,
    random = Math.random,
    refreshSkewMs = 120_000,
    retryBaseMs = 5000,
    retryMaxMs = 60_000,
    requestTimeoutMs = 15_000,
    onAccessTokenChanged = () => {},
    onAuthExpired = () => {},
  } = options;
  const loggedBase = redactUrl(apiBaseUrl);

  const flight = new ForcedSingleFlight<AccessTokenRefreshOutcome>();
  let retryTimer: NodeJS.Timeout | null = null;
  let consecutiveFailures = 0;
  let nextRetryAt = 0;
  /** The same moment for `performance.now()`. */
  let retryDueAt = 0;
  let isKeyStoreAway = false;
  let forceNextRetry = false;
  let expiryReason: string | null = null;
  let hasToldOfExpiry = false;
  let generation = 0;
  let sessionEpoch = 0;

  const outcome = (
    status: SessionRefreshStatus,
    { token = null, reason = null }: { token?: string | null; reason?: string | null } = {},
  ): AccessTokenRefreshOutcome => {
    const expiry = decodeJwtExpiryMs(token);
    return {
      status,
      accessToken: token,
      expiresIn: expiry === null ? 0 : Math.max(0, Math.floor((expiry - nowMs()) / 1000)),
      reauthenticationRequired: status === 'reauth_required',
      reason,
      retryAt: status === 'transient' ? nextRetryAt : null,
      generation,
    };
  };
  const reauthenticate = () => outcome('reauth_required', { reason: expiryReason });
  const waiting = () => outcome('transient', { reason: WAITING_TO_RETRY });

  /**
   * The system's clock may be set back for hours, and the other one may stand still while the computer
   * sleeps: the wait is over when either says so.
   */
  const timeToRetry = () =>
    Math.max(0, Math.min(nextRetryAt - nowMs(), retryDueAt - performance.now()));

  const cancelRetry = () => {
    if (retryTimer) clearTimeout(retryTimer);
    retryTimer = null;
  };
  const clearRecovery = () => {
    cancelRetry();
    consecutiveFailures = 0;
    nextRetryAt = 0;
    retryDueAt = 0;
    isKeyStoreAway = false;
    forceNextRetry = false;
    expiryReason = null;
    hasToldOfExpiry = false;
  };

  const scheduleRetry = () => {
    if (expiryReason !== null) return;
    cancelRetry();
    retryTimer = setTimeout(retry, timeToRetry());
    retryTimer.unref();
  };
  const retry = () => {
    retryTimer = null;
    if (expiryReason !== null) return;
    if (timeToRetry() > 0) {
      scheduleRetry();
      return;
    }
    const force = forceNextRetry;
    forceNextRetry = false;
    flight
      .run(force, () => refresh(force))
      .catch((error) => {
        console.error('[auth] desktop access-token scheduled refresh failed', {
          apiBase: loggedBase,
          error: messageOf(error),
        });
      });
  };

  const deferRefresh = (failure: string, force: boolean, reason: string) => {
    consecutiveFailures++;
    if (force) forceNextRetry = true;
    const delay = Math.min(retryBaseMs * 2 ** (consecutiveFailures - 1), retryMaxMs);
    const retryAfterMs = jitteredRetryDelayMs(delay, random);
    nextRetryAt = nowMs() + retryAfterMs;
    retryDueAt = performance.now() + retryAfterMs;
    console.warn('[auth] desktop access-token refresh deferred', {
      consecutiveFailures,
      failure,
      retryAfterMs,
    });
    scheduleRetry();
    return outcome('transient', { reason });
  };

  const requireReauthentication = async (reason: string) => {
    cancelRetry();
    expiryReason = reason;
    setAccessToken(null);
    if (!hasToldOfExpiry) {
      hasToldOfExpiry = true;
      await onAuthExpired(reason);
    }
    return outcome('reauth_required', { reason });
  };

  const publish = async (token: string, force: boolean) => {
    const isNew = token !== getAccessToken();
    setAccessToken(token);
    if (!isNew && !force) return;
    generation++;
    await onAccessTokenChanged(token, generation);
  };

  /** The refresh itself. After every wait the session it was begun for may have ended. */
  const refresh = async (force: boolean): Promise<AccessTokenRefreshOutcome> => {
    const isSameSession = createFence(() => sessionEpoch);
    const hasEnded = () => !isSameSession();
    const ended = () => outcome('no_session');

    const heldToken = getAccessToken();
    if (!force && isAccessTokenFresh(heldToken, refreshSkewMs, nowMs())) {
      clearRecovery();
      return outcome('ok', { token: heldToken });
    }

    let refreshToken: string | null;
    try {
      refreshToken = await readRefreshToken();
      isKeyStoreAway = false;
    } catch (error) {
      if (hasEnded()) return ended();
      isKeyStoreAway = true;
      console.error('[auth] failed to read stored desktop refresh token', messageOf(error));
      return deferRefresh(
        'refresh_token_storage_unavailable',
        force,
        'Saved session storage is temporarily unavailable.',
      );
    }
    if (hasEnded()) return ended();
    if (!refreshToken) {
      return heldToken && getAccessToken() === heldToken
        ? requireReauthentication(
            'Your saved session is no longer available. Please sign in again.',
          )
        : ended();
    }

    let response: Response;
    try {
      response = await sendToCloud(
        apiBaseUrl,
        '/auth/refresh',
        { method: 'POST', body: { refresh_token: refreshToken }, timeoutMs: requestTimeoutMs },
        fetchImpl,
      );
    } catch (error) {
      if (hasEnded()) return ended();
      console.warn('[auth] desktop access-token refresh request failed', {
        apiBase: loggedBase,
        error: messageOf(error),
      });
      return deferRefresh(
        'transport_failure',
        force,
        'Authentication refresh is temporarily unavailable.',
      );
    }
    if (hasEnded()) return ended();

    if (!response.ok) {
      const failure = await readRefreshFailure(response);
      if (hasEnded()) return ended();
      console.warn('[auth] desktop access-token refresh failed', {
        apiBase: loggedBase,
        ...failure,
      });
      if (!isDefinitiveAuthRejection(failure.status)) {
        const reason = failure.detail ?? `Authentication refresh returned HTTP ${failure.status}.`;
        return deferRefresh(`http_${failure.status}`, force, reason);
      }
      try {
        await writeRefreshToken(null);
      } catch (error) {
        if (hasEnded()) return ended();
        console.error('[auth] failed to clear rejected desktop refresh token', messageOf(error));
      }
      if (hasEnded()) return ended();
      return requireReauthentication(SESSION_EXPIRED);
    }

    let body: Record<string, unknown> | null;
    try {
      body = (await response.json()) as Record<string, unknown> | null;
    } catch {
      if (hasEnded()) return ended();
      console.warn('[auth] desktop access-token refresh returned invalid JSON');
      return deferRefresh(
        'invalid_json',
        force,
        'Authentication refresh returned an invalid response.',
      );
    }
    if (hasEnded()) return ended();
    const newToken = nonEmptyText(body?.access_token);
    if (!newToken) {
      console.warn('[auth] desktop access-token refresh returned no access token');
      return deferRefresh(
        'missing_access_token',
        force,
        'Authentication refresh returned no access token.',
      );
    }
    const replacement = nonEmptyText(body?.refresh_token);
    if (replacement) {
      try {
        await writeRefreshToken(replacement);
      } catch (error) {
        if (hasEnded()) return ended();
        console.error(
          '[auth] failed to persist replacement desktop refresh token',
          messageOf(error),
        );
      }
    }
    if (hasEnded()) return ended();
    clearRecovery();
    await publish(newToken, force);
    if (hasEnded()) return ended();
    console.info('[auth] refreshed desktop access token', {
      apiBase: loggedBase,
      replacementRefreshToken: replacement !== null,
    });
    return outcome('ok', { token: newToken });
  };

  return {
    async refreshAccessToken({ force = false } = {}) {
      if (expiryReason !== null) return reauthenticate();
      const token = getAccessToken();
      if (!force && isAccessTokenFresh(token, refreshSkewMs, nowMs())) {
        clearRecovery();
        return outcome('ok', { token });
      }
      if (timeToRetry() > 0) {
        return !force && isAccessTokenFresh(token, 0, nowMs())
          ? outcome('ok', { token })
          : waiting();
      }
      return flight.run(force, async () => {
        // A run before this one may have changed what makes sense.
        if (expiryReason !== null) return reauthenticate();
        if (timeToRetry() > 0) return waiting();
        return refresh(force);
      });
    },
    refreshUnderWay: () => flight.current(),
    getState: () => ({
      consecutiveFailures,
      nextRetryAt,
      reauthenticationRequired: expiryReason !== null,
      reason: expiryReason,
      generation,
      isKeyStoreAway,
    }),
    resetForSessionChange() {
      sessionEpoch++;
      clearRecovery();
    },
  };
}

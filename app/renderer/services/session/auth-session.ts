/*
 * Keeps the user, the access token and the outcome of the last renewal in memory, and notifies
 * subscribers when the visible state changes. `refresh` first checks whether renewal is blocked,
 * then shares one run among simultaneous calls, and finally asks the main process or, without one,
 * the service. Snapshots of the main process overwrite the local copy. Once a session has ended,
 * renewal stays blocked until `setSession` or the snapshot of a live session lifts that.
 */
import { getTextOrNull } from '../../../../base/common/non-empty-text';
import { ForcedSingleFlight } from '../../../../base/common/single-flight';
import type {
  AuthUser,
  DesktopSessionSnapshot,
  SessionRefreshStatus,
  SessionStatus,
} from '../../../shared/channels/auth';
import { readTokenRefreshFailure } from '../../../shared/token-refresh-failure';
import { getSignInApi } from '../platform/main-process';
import { errorForLog, logStructured } from './structured-log';
import { API_BASE_URL } from './window-settings';

export type AuthStatus = SessionStatus;
export type RefreshStatus = SessionRefreshStatus;

export interface AuthState {
  user: AuthUser | null;
  status: AuthStatus;
  reauthenticationReason: string | null;
  isKeyStoreAway: boolean;
}

export interface RefreshOptions {
  /** Whether to request a new token even if the current one hasn't expired yet. */
  force?: boolean;
  /** A token that the service has refused. `refresh` only requests a new token if the session still uses this one. */
  refusedToken?: string | null;
  bypassBackoff?: boolean;
}

/**
 * A token counts as expired this long before its real end, so that it doesn't run out while a
 * request is on its way.
 */
const FRESHNESS_MARGIN_MS = 30_000;
const BACKOFF_BASE_MS = 5000;
const BACKOFF_CAP_MS = 60_000;

/**
 * A difference in other fields doesn't count as a change of the user: the store then keeps its old
 * object and drops the new values.
 */
const COMPARED_USER_FIELDS = [
  'id',
  'primary_email',
  'display_name',
  'avatar_url',
  'profession',
] as const;

export function isSameAuthUser(a: AuthUser | null, b: AuthUser | null): boolean {
  if (a === b) return true;
  return a !== null && b !== null && COMPARED_USER_FIELDS.every((field) => a[field] === b[field]);
}

/**
 * Holds the signed-in user and the access token. In the application, the main process owns the session and this store
 * copies it. In an ordinary browser, the store renews the token itself.
 */
export class AuthSessionStore {
  private accessToken: string | null = null;
  private accessExpiresAt = 0;
  private user: AuthUser | null = null;
  private status: AuthStatus = 'unknown';
  private reauthenticationReason: string | null = null;
  private isKeyStoreAway = false;
  private readonly listeners = new Set<(state: AuthState) => void>();
  private readonly refreshFlight = new ForcedSingleFlight<string | null>(true);
  /**
   * Set when the session has ended. Unlike the wait after a failure, it doesn't pass with time,
   * and `bypassBackoff` doesn't skip it.
   */
  private refreshDisabled = false;
  private refreshFailureCount = 0;
  /**
   * Time in milliseconds before which `refresh` returns null. 0 means that there is no wait.
   */
  private nextRefreshAllowedAt = 0;
  private lastRefreshStatus: RefreshStatus = 'no_session';
  private lastRefreshRetryAt: number | null = null;
  /**
   * Generation of the latest snapshot. A forced refresh sends it back, so that the report refers
   * to the session this store has copied.
   */
  private desktopGeneration = 0;

  /**
   * An arrow function, so that it can be passed on by itself, as in
   * `useState(authSession.getState)`. Returns a new object each time, so compare the fields and
   * not the results.
   */
  getState = (): AuthState => ({
    user: this.user,
    status: this.status,
    reauthenticationReason: this.reauthenticationReason,
    isKeyStoreAway: this.isKeyStoreAway,
  });

  getAccessToken = (): string | null => this.accessToken;

  getLastRefreshState = (): { status: RefreshStatus; retryAt: number | null } => ({
    status: this.lastRefreshStatus,
    retryAt: this.lastRefreshRetryAt,
  });

  isAccessTokenFresh = (): boolean =>
    this.accessToken !== null && Date.now() < this.accessExpiresAt - FRESHNESS_MARGIN_MS;

  subscribe = (listener: (state: AuthState) => void): (() => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  /**
   * Starts a session with a lifetime in seconds. It also lifts the block and the wait that an
   * earlier session may have left behind.
   */
  setSession(user: AuthUser, token: string, expiresIn: number): void {
    this.user = user;
    this.accessToken = token;
    this.accessExpiresAt = Date.now() + expiresIn * 1000;
    this.status = 'authenticated';
    this.reauthenticationReason = null;
    this.refreshDisabled = false;
    this.resetRefreshBackoff();
    this.recordRefresh('ok');
    this.emit();
  }

  updateUser(user: AuthUser): void {
    this.user = user;
    this.status = 'authenticated';
    this.reauthenticationReason = null;
    // Passes the change on to the main process, if there is one. A failure there is ignored, and
    // the change stays in this store.
    getSignInApi()
      ?.updateUser?.(user)
      .catch(() => {});
    this.emit();
  }

  clear(): void {
    this.resetSession('unauthenticated', null);
    // `requireReauthentication` doesn't do this: it leaves the outcome of the last renewal as it
    // was.
    this.recordRefresh('no_session');
    this.emit();
  }

  requireReauthentication(reason: string): void {
    this.resetSession('reauthentication_required', reason);
    this.emit();
  }

  markStatus(status: AuthStatus): void {
    // Keeps “reauthentication_required”, because it tells the user why they have to sign in again.
    if (status === 'unauthenticated' && this.status === 'reauthentication_required') return;
    if (status === this.status) return;
    this.status = status;
    this.emit();
  }

  async refresh(options: RefreshOptions = {}): Promise<string | null> {
    if (this.isRefreshBlocked(options)) return null;
    // Checks everything again inside the shared run, because the session may have ended or got
    // another token by the time it starts.
    return this.refreshFlight.run(options.force === true, async () =>
      this.isRefreshBlocked(options)
        ? null
        : (this.getNewerToken(options.refusedToken) ?? this.doRefresh(options)),
    );
  }

  /**
   * Copies the session that the main process has sent, and returns its token. If only the token has changed, listeners
   * aren't notified.
   */
  applyDesktopSessionSnapshot(snapshot: DesktopSessionSnapshot): string | null {
    // Keeps the old object for an equal user. Effects that depend on `state.user` would otherwise
    // run again after each snapshot.
    const user = isSameAuthUser(this.user, snapshot.user) ? this.user : snapshot.user;
    // Must be computed before the fields are overwritten below. The refresh status is compared
    // too, so that listeners learn when renewal fails or works again; a new `retryAt` alone
    // notifies nobody.
    const hasStateChanged =
      user !== this.user ||
      snapshot.status !== this.status ||
      snapshot.reauthenticationReason !== this.reauthenticationReason ||
      snapshot.isKeyStoreAway !== this.isKeyStoreAway ||
      snapshot.refreshStatus !== this.lastRefreshStatus;
    this.desktopGeneration = snapshot.generation;
    this.user = user;
    this.accessToken = snapshot.accessToken;
    // Without an expiry time the token never counts as fresh, so `fetchWithAuth` calls `refresh`
    // before it uses the token.
    this.accessExpiresAt = snapshot.expiresAt ?? 0;
    this.status = snapshot.status;
    this.reauthenticationReason = snapshot.reauthenticationReason;
    this.isKeyStoreAway = snapshot.isKeyStoreAway;
    this.recordRefresh(snapshot.refreshStatus, snapshot.retryAt);
    // Computed anew for each snapshot, so one with a live session allows renewal again.
    this.refreshDisabled =
      snapshot.status === 'reauthentication_required' || snapshot.status === 'unauthenticated';
    if (hasStateChanged) this.emit();
    return snapshot.accessToken;
  }

  private isRefreshBlocked({ bypassBackoff }: RefreshOptions): boolean {
    return this.refreshDisabled || (!bypassBackoff && Date.now() < this.nextRefreshAllowedAt);
  }

  /**
   * Saves a renewal if another request has already replaced the refused token: with “a” refused
   * and “b” in the store, it returns “b”. Returns null, which leads to a renewal, if no refused
   * token was given, if it's still the current one, or if the store has none.
   */
  private getNewerToken(refusedToken: string | null | undefined): string | null {
    return refusedToken === undefined || refusedToken === this.accessToken
      ? null
      : this.accessToken;
  }

  private async doRefresh({ force, bypassBackoff }: RefreshOptions): Promise<string | null> {
    const auth = getSignInApi();
    if (!auth?.acquireAccessToken) return this.refreshAsBrowser();
    const requestSnapshot = () => {
      if (bypassBackoff) return auth.retrySession();
      return force ? auth.reportUnauthorized(this.desktopGeneration) : auth.acquireAccessToken();
    };
    const snapshot = await requestSnapshot();
    const token = this.applyDesktopSessionSnapshot(snapshot);
    // The snapshot has been copied in either case, but a token that wasn't renewed successfully
    // isn't returned as the result.
    return snapshot.refreshStatus === 'ok' ? token : null;
  }

  /**
   * Used in an ordinary browser, which has no main process. Renews the token by means of a cookie that only the service
   * can read.
   */
  private async refreshAsBrowser(): Promise<string | null> {
    let response: Response;
    try {
      response = await fetch(`${API_BASE_URL}/auth/refresh`, {
        method: 'POST',
        credentials: 'include',
        headers: { 'Content-Type': 'application/json' },
      });
    } catch (error) {
      this.recordTransientRefreshFailure('[auth] renderer refresh transport failed', {
        error: errorForLog(error),
      });
      // Has to follow the call above, which computes the end of the wait. `fetchWithAuth` reads
      // this state to report a temporary failure instead of a refusal.
      this.recordRefresh('transient', this.nextRefreshAllowedAt);
      return null;
    }
    if (!response.ok) {
      const details = await readTokenRefreshFailure(response);
      const message = '[auth] renderer refresh rejected';
      if (response.status === 401 || response.status === 403) {
        logStructured(message, { apiBase: API_BASE_URL, ...details, terminal: true }, 'warn');
        this.clear();
        // Has to come after `clear`, which records “no_session”.
        this.recordRefresh('reauth_required');
      } else {
        this.recordTransientRefreshFailure(message, details);
        this.recordRefresh('transient', this.nextRefreshAllowedAt);
      }
      return null;
    }
    // `undefined` stands for a body that can't be parsed. A body of `null` is valid JSON and ends
    // up below as a missing token.
    const body = (await response.json().catch(() => undefined)) as
      | { access_token?: unknown; expires_in?: unknown }
      | null
      | undefined;
    if (body === undefined) {
      this.recordTransientRefreshFailure('[auth] renderer refresh returned invalid JSON');
      return null;
    }
    const token = getTextOrNull(body?.access_token);
    if (!token) {
      this.recordTransientRefreshFailure('[auth] renderer refresh returned no access token');
      return null;
    }
    // The session may have ended while the response was awaited. Without this check, a late token
    // would bring it back.
    if (this.refreshDisabled) return null;
    this.accessToken = token;
    // A missing `expires_in` gives `NaN`, with which every comparison is false, so such a token is
    // used but never counts as fresh.
    this.accessExpiresAt = Date.now() + Number(body?.expires_in) * 1000;
    this.status = 'authenticated';
    this.resetRefreshBackoff();
    this.recordRefresh('ok');
    this.emit();
    return token;
  }

  /**
   * Forgets the user and token and blocks renewal. Doesn't notify the listeners, so callers must
   * call `emit` when they have finished their own changes.
   */
  private resetSession(status: AuthStatus, reason: string | null): void {
    this.user = null;
    this.accessToken = null;
    this.accessExpiresAt = 0;
    this.status = status;
    this.reauthenticationReason = reason;
    this.refreshDisabled = true;
    this.resetRefreshBackoff();
  }

  private recordRefresh(status: RefreshStatus, retryAt: number | null = null): void {
    this.lastRefreshStatus = status;
    this.lastRefreshRetryAt = retryAt;
  }

  private resetRefreshBackoff(): void {
    this.refreshFailureCount = 0;
    this.nextRefreshAllowedAt = 0;
  }

  /**
   * Doubles the wait with each failure in a row. The first one gives 5000 ms and the fourth
   * 40,000; the fifth would give 80,000 and is cut to 60,000. A successful renewal starts the
   * count again.
   */
  private recordTransientRefreshFailure(message: string, details: object = {}): void {
    this.refreshFailureCount++;
    const retryAfterMs = Math.min(
      BACKOFF_BASE_MS * 2 ** (this.refreshFailureCount - 1),
      BACKOFF_CAP_MS,
    );
    this.nextRefreshAllowedAt = Date.now() + retryAfterMs;
    const facts = { consecutiveFailures: this.refreshFailureCount, retryAfterMs };
    logStructured(message, { apiBase: API_BASE_URL, ...details, ...facts }, 'warn');
  }

  private emit(): void {
    const state = this.getState();
    // Goes through a copy, so listeners may subscribe or unsubscribe while they are being called.
    // One that is removed during a round is still called in that round.
    for (const listener of Array.from(this.listeners)) listener(state);
  }
}

/**
 * The one instance that the renderer's services share. A second one would have its own token and
 * waits, and wouldn't notice changes made here.
 */
export const authSession = new AuthSessionStore();

/*
 * Keeps the state of the user's session and publishes it as snapshots. A session begins in
 * `establishSession`, or is restored by `runBootstrap` and renewed through the access token
 * manager, which reports back through `assignAccessToken`, `tokenRefreshed` and `sessionExpired`.
 * It ends through `invalidate` or `sessionExpired`, and both call `forgetUser`. Operations that
 * wait for the network or storage take a check from `watchSession` first and drop their result if
 * the session has changed. Writes of the refresh token pass through one queue.
 */
import { z } from 'zod';
import { createFence } from '../../../base/common/fence';
import { getErrorMessage } from '../../../base/common/message-of';
import { sendToCloud } from '../../../base/node/cloud-request';
import { decodeJwtExpiryMs, tokenIdentity } from '../../shared/access-token';
import type {
  AuthUser,
  DesktopSessionSnapshot,
  SessionRefreshStatus,
  SessionStatus,
} from '../../shared/channels/auth';
import { DISK_FULL } from '../../shared/ipc-failure';
import { SESSION_EXPIRED } from '../../shared/user-messages';
import {
  type AccessTokenManager,
  type AccessTokenManagerOptions,
  type AccessTokenRefreshOutcome,
  createAccessTokenManager,
} from './access-token-manager';
import type { DesktopProfile, DesktopProfileStorage } from './desktop-profile-storage';
import { throwServiceUnavailable } from './service-unavailable';

export interface OAuthTicketPayload {
  ticket: string;
  clientSessionId: string;
  ticketCodeVerifier: string;
}

/** The reason for a change of the access token. */
export type TokenChangeReason =
  | 'desktop-oauth-login'
  | 'desktop-dev-login'
  | 'desktop-token-refreshed'
  | 'desktop-auth-expired'
  | 'desktop-refresh-account-changed'
  | 'desktop-profile-rejected'
  | 'desktop-logout'
  | 'desktop-dev-login-failed';

export interface DesktopSessionSupervisorOptions
  extends DesktopProfileStorage,
    Pick<
      AccessTokenManagerOptions,
      'apiBaseUrl' | 'fetchImpl' | 'nowMs' | 'random' | 'readRefreshToken' | 'writeRefreshToken'
    > {
  /** Signs in without the browser. Exists only during development. */
  devLogin?: () => Promise<unknown>;
  /**
   * Called synchronously when the held token changes. A renewed token of another account is not
   * passed on.
   */
  onAccessTokenAssigned?: (
    previous: string | null,
    next: string | null,
    generation: number,
  ) => void;
  /**
   * Called after the new snapshot has been published, and awaited.
   */
  onAccessTokenChanged?: (reason: TokenChangeReason) => void | Promise<void>;
  onSnapshotChanged?: (snapshot: DesktopSessionSnapshot) => void;
  onReauthenticationRequired?: (reason: string) => void;
}

/**
 * Limits the ticket exchange, the logout and the profile request. The constructor doesn't pass it
 * to the access token manager, so renewals don't depend on it.
 */
const REQUEST_TIMEOUT_MS = 15_000;
const OTHER_ACCOUNT =
  'The saved session belongs to a different account. Please sign in again. ' +
  'Use a separate profile for each development instance.';

/**
 * Fields other than `id` are kept, so details such as `display_name` reach the snapshot and the
 * stored profile.
 */
const receivedUser = z.looseObject({ id: z.string().min(1) });
const sessionAnswer = z.object({
  user: receivedUser,
  access_token: z.string().min(1),
  refresh_token: z.string().min(1),
});

/**
 * Manages the user's session. Each new access token increases `generation`, which shows whether a rejected token has
 * already been replaced. `sessionEpoch` changes when a session begins or ends, so that responses for an earlier session
 * can be ignored.
 */
export class DesktopSessionSupervisor {
  private accessToken: string | null = null;
  private user: AuthUser | null = null;
  private status: SessionStatus = 'unknown';
  private refreshStatus: SessionRefreshStatus = 'no_session';
  private reauthenticationReason: string | null = null;
  private generation = 0;
  private sessionEpoch = 0;
  /**
   * The account of the stored profile. After a restart no access token is held, so the first
   * renewed token is compared with this.
   */
  private savedIdentity: string | null = null;
  /**
   * Set before the first attempt to restore the profile, so that later calls of `bootstrap` don't
   * try again.
   */
  private profileRestored = false;
  /**
   * Set by `assignAccessToken` and read by `tokenRefreshed`, which then ends the session.
   */
  private refreshedAccountChanged = false;
  /**
   * Blocks renewals after an account mismatch until a sign-in succeeds.
   */
  private accountMismatchRequiresLogin = false;
  /**
   * While this is true, no sign-in or renewal can start and no new access token is accepted.
   */
  private loggingOut = false;
  private bootstrapFlight: Promise<DesktopSessionSnapshot> | null = null;
  private logoutFlight: Promise<DesktopSessionSnapshot> | null = null;
  private profileFlight: Promise<AuthUser | null> | null = null;
  /**
   * Ends with the last write, and never rejects.
   */
  private refreshTokenWriteQueue: Promise<unknown> = Promise.resolve();
  private readonly tokens: AccessTokenManager;
  private readonly fetch: typeof fetch;

  constructor(private readonly options: DesktopSessionSupervisorOptions) {
    this.fetch = options.fetchImpl ?? fetch;
    this.tokens = createAccessTokenManager({
      apiBaseUrl: options.apiBaseUrl,
      fetchImpl: this.fetch,
      nowMs: options.nowMs,
      random: options.random,
      getAccessToken: () => this.accessToken,
      setAccessToken: (token) => this.assignAccessToken(token),
      readRefreshToken: options.readRefreshToken,
      // Uses the queue, so that writes by renewals, sign-ins and logouts can't overtake each
      // other.
      writeRefreshToken: (token) => this.persistRefreshToken(token),
      onAccessTokenChanged: () => this.tokenRefreshed(),
      onAuthExpired: (reason) => this.sessionExpired(reason),
    });
  }

  getAccessToken = (): string | null => this.accessToken;

  /**
   * Leaves out the refresh token. `retryAt` is 0 if the status is 'transient' but no retry is
   * planned, as just after a profile has been restored.
   */
  getSnapshot = (): DesktopSessionSnapshot => ({
    status: this.status,
    refreshStatus: this.refreshStatus,
    user: this.user,
    accessToken: this.accessToken,
    expiresAt: decodeJwtExpiryMs(this.accessToken),
    generation: this.generation,
    reauthenticationReason: this.reauthenticationReason,
    retryAt: this.refreshStatus === 'transient' ? this.tokens.getState().nextRetryAt : null,
    isKeyStoreAway: this.tokens.getState().isKeyStoreAway,
  });

  /** Restores the session when the application starts. Simultaneous callers share one attempt. */
  async bootstrap(): Promise<DesktopSessionSnapshot> {
    if (this.loggingOut) return this.getSnapshot();
    this.bootstrapFlight ??= this.runBootstrap().finally(() => {
      this.bootstrapFlight = null;
    });
    return this.bootstrapFlight;
  }

  acquireAccessToken = (): Promise<DesktopSessionSnapshot> => this.refreshSession(false);
  retryAuthentication = (): Promise<DesktopSessionSnapshot> => this.refreshSession(true);

  /**
   * Retries a failed renewal of the desktop session immediately, because the user asked for it or the computer has
   * woken up.
   */
  retryNow(): Promise<DesktopSessionSnapshot> {
    this.tokens.allowImmediateRefresh();
    return this.retryAuthentication();
  }

  /** Renews the session and the user's profile when the user returns to the window. */
  async resume(): Promise<DesktopSessionSnapshot> {
    await this.acquireAccessToken();
    // The snapshot is returned without waiting for the profile. A changed profile is published
    // later.
    if (this.refreshStatus === 'ok') this.readUserAgain();
    return this.getSnapshot();
  }

  /**
   * Handles a request that the cloud service rejected. Renews the access token only if the rejected one is still in
   * use.
   */
  async reportUnauthorized(generation: number): Promise<DesktopSessionSnapshot> {
    // A renewal may already be running. If generation 1 is rejected and that renewal produces
    // generation 2, the second comparison fails and no further request is sent. If the renewal
    // fails, the generation is still 1 and a forced renewal follows.
    if (generation === this.generation) await this.tokens.getCurrentRefresh()?.catch(() => {});
    return generation === this.generation ? this.retryAuthentication() : this.getSnapshot();
  }

  async completeOAuthTicket(payload: OAuthTicketPayload): Promise<DesktopSessionSnapshot> {
    if (this.loggingOut) throw new Error('Logout is in progress.');
    const isCurrent = this.watchSession();
    const response = await this.post('/auth/session/exchange', {
      ticket: payload.ticket,
      client_session_id: payload.clientSessionId,
      ticket_code_verifier: payload.ticketCodeVerifier,
    });
    if (!response.ok) {
      throw new Error(`Authentication session exchange returned HTTP ${response.status}.`);
    }
    const session: unknown = await response.json();
    // If the user has signed out in the meantime, the answer is dropped and the caller gets the
    // current snapshot, not an error.
    if (isCurrent()) await this.establishSession(session, 'desktop-oauth-login', isCurrent);
    return this.getSnapshot();
  }

  async logout(): Promise<DesktopSessionSnapshot> {
    // Simultaneous calls share one attempt. `loggingOut` is reset after a failure too, so that the
    // user can go on working or try again.
    this.logoutFlight ??= this.runLogout().finally(() => {
      this.loggingOut = false;
      this.logoutFlight = null;
    });
    return this.logoutFlight;
  }

  updateUser(user: AuthUser): void {
    if (this.loggingOut || !this.user || this.user.id !== user.id) return;
    // The new object also makes a running profile request outdated, because `requestProfile`
    // compares `user` by reference. An older answer can't undo this update.
    this.user = user;
    this.storeProfile();
    if (this.accessToken) this.status = 'authenticated';
    this.publish();
  }

  /**
   * Returns a check that fails during a logout and after the session epoch has changed. It must be
   * created before the first `await`, or it would accept a session that began in between.
   */
  private watchSession(): () => boolean {
    const isSameSession = createFence(() => this.sessionEpoch);
    return () => !this.loggingOut && isSameSession();
  }

  private mustSignInAgain(): boolean {
    return this.status === 'reauthentication_required';
  }

  private publish(): void {
    this.options.onSnapshotChanged?.(this.getSnapshot());
  }

  private post(path: string, body: object): Promise<Response> {
    return sendToCloud(
      this.options.apiBaseUrl,
      path,
      { method: 'POST', body, timeoutMs: REQUEST_TIMEOUT_MS },
      this.fetch,
    );
  }

  private async runBootstrap(): Promise<DesktopSessionSnapshot> {
    const isCurrent = this.watchSession();
    // With a development sign-in, the stored profile and refresh token are not restored.
    if (this.options.devLogin) return this.signInForDevelopment(this.options.devLogin, isCurrent);

    if (!this.profileRestored) {
      this.profileRestored = true;
      try {
        const refreshToken = await this.options.readRefreshToken();
        if (!isCurrent()) return this.getSnapshot();
        // A profile without a refresh token isn't displayed, because its session couldn't be
        // renewed.
        if (refreshToken) this.restoreProfile(this.options.readProfile());
      } catch (error) {
        console.warn('[auth] saved desktop profile unavailable', getErrorMessage(error));
      }
    }
    // Without a user there is nothing to display yet, so the caller waits for the renewal.
    if (!this.user) return this.acquireAccessToken();
    // Renews the access token in the background, so that the window can display the user's profile immediately.
    this.acquireAccessToken().catch((error) => {
      console.warn('[auth] background session recovery unavailable', getErrorMessage(error));
    });
    return this.getSnapshot();
  }

  private async signInForDevelopment(
    devLogin: () => Promise<unknown>,
    isCurrent: () => boolean,
  ): Promise<DesktopSessionSnapshot> {
    try {
      await this.establishSession(await devLogin(), 'desktop-dev-login', isCurrent);
    } catch (error) {
      // The failure belongs to an earlier session, and must not end the current one.
      if (!isCurrent()) return this.getSnapshot();
      console.error('[auth] desktop dev login failed', getErrorMessage(error));
      await this.invalidate('unauthenticated', null, 'desktop-dev-login-failed');
    }
    return this.getSnapshot();
  }

  private restoreProfile(profile: DesktopProfile | null): void {
    const heldIdentity = tokenIdentity(this.accessToken);
    if (!profile || this.user) return;
    // If a token is already held, the profile must belong to the same account.
    if (this.accessToken && heldIdentity !== profile.tokenIdentity) return;
    this.user = profile.user;
    this.savedIdentity = profile.tokenIdentity;
    this.status = 'authenticated';
    // Shows the user as signed in although no token has been renewed yet.
    this.refreshStatus = 'transient';
    this.publish();
  }

  private async refreshSession(force: boolean): Promise<DesktopSessionSnapshot> {
    if (this.loggingOut || this.accountMismatchRequiresLogin) return this.getSnapshot();
    const isCurrent = this.watchSession();
    const outcome = await this.tokens.refreshAccessToken({ force });
    // The outcome is ignored if the session changed during the renewal. The methods that changed
    // it have already set the state.
    if (isCurrent()) await this.applyOutcome(outcome);
    return this.getSnapshot();
  }

  private async applyOutcome({ status, accessToken }: AccessTokenRefreshOutcome): Promise<void> {
    this.refreshStatus = status;
    // `sessionExpired` has already set and published the rest of the state.
    if (status === 'reauth_required') return;
    if (status === 'ok' && accessToken) {
      if (!this.user) await this.loadProfile();
      // `loadProfile` ends the session if the service rejects the token. Without this check, the
      // lines below would erase the reason shown to the user.
      if (this.mustSignInAgain()) return;
      if (this.user) this.status = 'authenticated';
      this.reauthenticationReason = null;
    } else if (!this.user) {
      // A known user keeps the present status during temporary failures. Without one, 'unknown'
      // means that a session may still exist.
      this.status = status === 'no_session' ? 'unauthenticated' : 'unknown';
    }
    this.publish();
  }

  private async establishSession(
    response: unknown,
    reason: TokenChangeReason,
    isCurrent: () => boolean,
  ): Promise<void> {
    const session = sessionAnswer.safeParse(response);
    if (!session.success) throw new Error('Authentication returned an incomplete desktop session.');
    if (!isCurrent()) return;
    // Stored before anything in memory changes, so a failed write rejects the sign-in and leaves
    // the previous state intact. The session is checked again afterwards, because it may have
    // changed during the write.
    await this.persistRefreshToken(session.data.refresh_token);
    if (!isCurrent()) return;

    // Invalidates the checks of all operations that are still running, including another sign-in.
    this.sessionEpoch++;
    this.tokens.resetForSessionChange();
    // A profile request of the previous session must not be shared with the new one.
    this.profileFlight = null;
    this.user = session.data.user;
    this.refreshStatus = 'ok';
    this.reauthenticationReason = null;
    // The user has chosen this account, so a different identity is no mismatch. It must come
    // before `storeProfile`, which takes the identity from this token.
    this.assignAccessToken(session.data.access_token, true);
    this.accountMismatchRequiresLogin = false;
    this.refreshedAccountChanged = false;
    this.status = 'authenticated';
    this.storeProfile();
    this.publish();
    await this.options.onAccessTokenChanged?.(reason);
  }

  private assignAccessToken(value: string | null, explicitLogin = false): void {
    const next = value || null;
    // The same token doesn't increase the generation. During a logout, the token can be removed
    // but not replaced.
    if (next === this.accessToken || (this.loggingOut && next)) return;
    const previous = this.accessToken;
    // Falls back to the stored profile's account, so that a mismatch is also found after a
    // restart: with a profile of `u1` and no token, a renewed token of `u2` is recognized.
    const previousIdentity = tokenIdentity(previous) ?? this.savedIdentity;
    const nextIdentity = tokenIdentity(next);
    this.refreshedAccountChanged =
      !explicitLogin &&
      previousIdentity !== null &&
      nextIdentity !== null &&
      previousIdentity !== nextIdentity;
    this.accessToken = next;
    this.generation++;
    // Holds back a token of the wrong account. `tokenRefreshed` then removes it through
    // `invalidate`, and this removal is announced with null as the new token.
    if (!this.refreshedAccountChanged) {
      this.options.onAccessTokenAssigned?.(previous, next, this.generation);
    }
  }

  private async tokenRefreshed(): Promise<void> {
    if (this.loggingOut) return;
    if (this.refreshedAccountChanged) {
      this.accountMismatchRequiresLogin = true;
      await this.invalidate(
        'reauthentication_required',
        OTHER_ACCOUNT,
        'desktop-refresh-account-changed',
      );
      // The refresh token belongs to the wrong account too. If it stayed, the next start would use
      // it again.
      await this.persistRefreshToken(null);
      return;
    }
    this.refreshStatus = 'ok';
    // Without a user, the status stays 'unknown' until the profile has been loaded below.
    this.status = this.user ? 'authenticated' : 'unknown';
    this.reauthenticationReason = null;
    this.publish();
    await this.options.onAccessTokenChanged?.('desktop-token-refreshed');
    // A known user is updated in the background. Otherwise the profile is awaited, because the
    // status depends on it.
    if (this.user) this.readUserAgain();
    else await this.loadProfile();
    if (this.mustSignInAgain()) return;
    if (this.user) this.status = 'authenticated';
    this.publish();
  }

  /**
   * Doesn't reset the access token manager, because that would clear its expiry reason and let it
   * send refreshes again. The manager has already dropped the access token.
   */
  private async sessionExpired(reason: string): Promise<void> {
    this.forgetUser();
    this.status = 'reauthentication_required';
    this.refreshStatus = 'reauth_required';
    this.reauthenticationReason = reason;
    this.publish();
    await this.options.onAccessTokenChanged?.('desktop-auth-expired');
    this.options.onReauthenticationRequired?.(reason);
  }

  private async invalidate(
    status: SessionStatus,
    reason: string | null,
    change: TokenChangeReason,
  ): Promise<void> {
    // Comes first, so that a refresh still running can't bring the ended session back.
    this.tokens.resetForSessionChange();
    this.forgetUser();
    this.refreshStatus = status === 'reauthentication_required' ? 'reauth_required' : 'no_session';
    this.reauthenticationReason = reason;
    this.assignAccessToken(null);
    this.status = status;
    this.publish();
    await this.options.onAccessTokenChanged?.(change);
    if (status === 'reauthentication_required' && reason)
      this.options.onReauthenticationRequired?.(reason);
  }

  private forgetUser(): void {
    // Together with the cleared `profileFlight`, keeps answers for this user from reaching the
    // next session.
    this.sessionEpoch++;
    this.profileFlight = null;
    this.user = null;
    this.writeProfile(null);
  }

  /** Loads the profile again, because the user may have changed their name or picture on another computer. */
  private readUserAgain(): void {
    // `requestProfile` returns null for failures and outdated answers, and then nothing is
    // published.
    void this.loadProfile().then((user) => user && this.publish());
  }

  private loadProfile(): Promise<AuthUser | null> {
    if (this.profileFlight) return this.profileFlight;
    const flight = this.requestProfile().finally(() => {
      // A session change may have cleared the field and a newer request may have taken its place,
      // so a request removes only itself.
      if (this.profileFlight === flight) this.profileFlight = null;
    });
    this.profileFlight = flight;
    return flight;
  }

  private async requestProfile(): Promise<AuthUser | null> {
    const token = this.accessToken;
    if (!token) return null;
    const previousUser = this.user;
    const isSession = this.watchSession();
    // The answer counts only for the same session, token and user object. A renewal or a call of
    // `updateUser` during the request makes it outdated.
    const isCurrent = () => isSession() && this.accessToken === token && this.user === previousUser;
    try {
      const response = await sendToCloud(
        this.options.apiBaseUrl,
        '/auth/me',
        { accessToken: token, timeoutMs: REQUEST_TIMEOUT_MS },
        this.fetch,
      );
      if (!isCurrent()) return null;
      // A rejection ends the session only if no user is known. A known user stays signed in, and
      // keeps the profile already shown.
      if (!previousUser && (response.status === 401 || response.status === 403)) {
        await this.invalidate(
          'reauthentication_required',
          SESSION_EXPIRED,
          'desktop-profile-rejected',
        );
        await this.persistRefreshToken(null).catch(() => {});
        return null;
      }
      if (!response.ok) return null;
      const body = z.object({ user: receivedUser }).safeParse(await response.json());
      // Reading the body takes time too, so the check is repeated before the user is replaced.
      if (!isCurrent() || !body.success) return null;
      this.user = body.data.user;
      this.storeProfile();
      return this.user;
    } catch (error) {
      console.warn('[auth] desktop profile recovery unavailable', getErrorMessage(error));
      return null;
    }
  }

  private async runLogout(): Promise<DesktopSessionSnapshot> {
    // Set before the first `await`, so that nothing new can start while the logout waits.
    this.loggingOut = true;
    // If the tokens are being renewed, waits until the renewal has ended, because it replaces the refresh token that is
    // needed below.
    await this.tokens.getCurrentRefresh()?.catch(() => {});
    // A sign-in or renewal may still be writing its refresh token. The read below must return that
    // token, because it is the one to end.
    await this.refreshTokenWriteQueue;
    const refreshToken = await this.options.readRefreshToken();
    if (refreshToken) {
      const response = await this.post('/auth/logout', { refresh_token: refreshToken }).catch(
        throwServiceUnavailable,
      );
      if (response.status === 507) throw new Error(DISK_FULL);
      // Thrown before any local state is cleared, so the user stays signed in and can try again.
      // Without a refresh token no request is sent, and only the local state is cleared.
      if (!response.ok) {
        throw new Error(`Authentication logout returned HTTP ${response.status}.`);
      }
    }
    await this.invalidate('unauthenticated', null, 'desktop-logout');
    try {
      // The session has already ended in the cloud service, so a failure here is logged and the
      // logout still succeeds.
      await this.persistRefreshToken(null);
    } catch (error) {
      console.error(
        '[auth] failed to clear desktop refresh token during logout',
        getErrorMessage(error),
      );
    }
    return this.getSnapshot();
  }

  /**
   * Waits for earlier writes to finish before it writes the token, so that an older token can't overwrite a newer one.
   */
  private persistRefreshToken(token: string | null): Promise<void> {
    const write = this.refreshTokenWriteQueue.then(() => this.options.writeRefreshToken(token));
    // The queue ignores the error, so that one failed write doesn't block the next. The caller
    // still gets the error through `write`.
    this.refreshTokenWriteQueue = write.catch(() => {});
    return write;
  }

  private storeProfile(): void {
    // Before the first renewal after a restart there is no access token, so the restored identity
    // is used. If neither is known, nothing is stored.
    const identity = tokenIdentity(this.accessToken) ?? this.savedIdentity;
    if (this.user && identity) this.writeProfile({ user: this.user, tokenIdentity: identity });
  }

  private writeProfile(profile: DesktopProfile | null): void {
    // Set even if the write below fails, so that the account comparison works without the file. A
    // failed write is logged and doesn't stop a sign-in or logout.
    this.savedIdentity = profile?.tokenIdentity ?? null;
    try {
      this.options.writeProfile(profile);
    } catch (error) {
      console.error('[auth] could not persist desktop profile', getErrorMessage(error));
    }
  }
}

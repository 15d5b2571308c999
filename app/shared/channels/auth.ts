import type { AuthErrorProvider, LoginErrorEnvelope } from '../auth-error';
import { createEventChannel, createRequestChannel } from './channel';

/** A user's profile, exactly as the cloud service returned it. */
export interface AuthUser {
  id: string;
  primary_email?: string | null;
  display_name?: string | null;
  avatar_url?: string | null;
  profession?: string | null;
  [field: string]: unknown;
}

export type SessionStatus =
  'unknown' | 'authenticated' | 'unauthenticated' | 'reauthentication_required';

export type SessionRefreshStatus = 'ok' | 'transient' | 'no_session' | 'reauth_required';

/** The state of the sign-in that the main process sends to the window. It never contains the refresh token. */
export interface DesktopSessionSnapshot {
  status: SessionStatus;
  /** The result of the last attempt to refresh the access token. */
  refreshStatus: SessionRefreshStatus;
  user: AuthUser | null;
  accessToken: string | null;
  /** Milliseconds since the epoch. */
  expiresAt: number | null;
  /**
   * The number of the current access token. It increases with each new token. When the cloud service rejects a token,
   * the window reports the rejected token's number. The main process then renews the access token, unless it already
   * has a newer one.
   */
  generation: number;
  /** The message that tells the user why signing in again is necessary. */
  reauthenticationReason: string | null;
  /**
   * The time of the next attempt to refresh the access token, or 0 if none is planned. Only meaningful if
   * `refreshStatus` is "transient".
   */
  retryAt: number | null;
  /** Whether the saved credentials can't be read because this computer's key store is locked or doesn't respond. */
  isKeyStoreAway: boolean;
}

/** A link to one prompt of a conversation. */
export interface PromptLinkPayload {
  conversationId: string;
  promptId: string;
}

export const authChannels = {
  beginLogin: createRequestChannel<[provider: AuthErrorProvider], void>('auth:begin-login', 1),
  beginLink: createRequestChannel<[provider: AuthErrorProvider], void>('auth:begin-link', 1),
  getSession: createRequestChannel<[], DesktopSessionSnapshot>('auth:get-session', 0),
  bootstrapSession: createRequestChannel<[], DesktopSessionSnapshot>('auth:bootstrap-session', 0),
  acquireAccessToken: createRequestChannel<[], DesktopSessionSnapshot>(
    'auth:acquire-access-token',
    0,
  ),
  reportUnauthorized: createRequestChannel<[generation: number], DesktopSessionSnapshot>(
    'auth:report-unauthorized',
    1,
  ),
  retrySession: createRequestChannel<[], DesktopSessionSnapshot>('auth:retry-session', 0),
  resumeSession: createRequestChannel<[], DesktopSessionSnapshot>('auth:resume-session', 0),
  logout: createRequestChannel<[], DesktopSessionSnapshot>('auth:logout', 0),
  updateUser: createRequestChannel<[user: AuthUser], DesktopSessionSnapshot>('auth:update-user', 1),
  consumePendingInviteLink: createRequestChannel<[expectedToken?: string], string | null>(
    'auth:consume-pending-invite-link',
    1,
  ),
  consumePendingPromptLink: createRequestChannel<
    [expected?: PromptLinkPayload],
    PromptLinkPayload | null
  >('navigation:consume-pending-prompt-link', 1),
  onSessionChanged: createEventChannel<DesktopSessionSnapshot>('auth:session-changed'),
  onInviteLink: createEventChannel<{ token: string }>('auth:invite-link'),
  onPromptLink: createEventChannel<PromptLinkPayload>('navigation:prompt-link'),
};

/** The channels for login errors, which the main process keeps until the window has acknowledged them. */
export const loginErrorChannels = {
  raised: createEventChannel<unknown>('auth:login-error'),
  getPending: createRequestChannel<[], LoginErrorEnvelope | null>(
    'auth:get-pending-login-error',
    0,
  ),
  acknowledge: createRequestChannel<[id: string], boolean>('auth:ack-login-error', 1),
};

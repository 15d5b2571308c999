import type { AuthErrorProvider, LoginErrorEnvelope } from '../auth-error';
import { event, request } from './channel';

/** The cloud service's record of a person, as it was received. */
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

/** The sign-in as the main process publishes it; the refresh token is never part of it. */
export interface DesktopSessionSnapshot {
  status: SessionStatus;
  /** How the last refresh of the access token ended. */
  refreshStatus: SessionRefreshStatus;
  user: AuthUser | null;
  accessToken: string | null;
  /** Milliseconds since the epoch. */
  expiresAt: number | null;
  /** Rises with every other access token; a refused token is reported with the number it came with. */
  generation: number;
  /** The sentence that tells the user why to sign in again. */
  reauthenticationReason: string | null;
  /** While `refreshStatus` is "transient": when the next attempt starts, 0 when none is planned. */
  retryAt: number | null;
  /** The saved sign-in cannot be read for now: the key store of this computer is locked or away. */
  isKeyStoreAway: boolean;
}

/** A link to one prompt of a conversation. */
export interface PromptLinkPayload {
  conversationId: string;
  promptId: string;
}

export const authChannels = {
  beginLogin: request<[provider: AuthErrorProvider], void>('auth:begin-login', 1),
  beginLink: request<[provider: AuthErrorProvider], void>('auth:begin-link', 1),
  getSession: request<[], DesktopSessionSnapshot>('auth:get-session', 0),
  bootstrapSession: request<[], DesktopSessionSnapshot>('auth:bootstrap-session', 0),
  acquireAccessToken: request<[], DesktopSessionSnapshot>('auth:acquire-access-token', 0),
  reportUnauthorized: request<[generation: number], DesktopSessionSnapshot>(
    'auth:report-unauthorized',
    1,
  ),
  retrySession: request<[], DesktopSessionSnapshot>('auth:retry-session', 0),
  resumeSession: request<[], DesktopSessionSnapshot>('auth:resume-session', 0),
  logout: request<[], DesktopSessionSnapshot>('auth:logout', 0),
  updateUser: request<[user: AuthUser], DesktopSessionSnapshot>('auth:update-user', 1),
  consumePendingInviteLink: request<[expectedToken?: string], string | null>(
    'auth:consume-pending-invite-link',
    1,
  ),
  consumePendingPromptLink: request<[expected?: PromptLinkPayload], PromptLinkPayload | null>(
    'navigation:consume-pending-prompt-link',
    1,
  ),
  onSessionChanged: event<DesktopSessionSnapshot>('auth:session-changed'),
  onInviteLink: event<{ token: string }>('auth:invite-link'),
  onPromptLink: event<PromptLinkPayload>('navigation:prompt-link'),
};

/** A login error waits in the main process until the window has shown it. */
export const loginErrorChannels = {
  raised: event<unknown>('auth:login-error'),
  getPending: request<[], LoginErrorEnvelope | null>('auth:get-pending-login-error', 0),
  acknowledge: request<[id: string], boolean>('auth:ack-login-error', 1),
};

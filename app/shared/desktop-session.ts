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
}

/** A link to one prompt of a conversation. */
export interface PromptLinkPayload {
  conversationId: string;
  promptId: string;
}

import type { DesktopSessionSupervisor } from './desktop-session-supervisor';

/**
 * The error for a request that fails only because the user's session can't be renewed at the moment. The same request
 * may succeed later.
 */
export class AuthenticationUnavailableError extends Error {
  readonly code = 'authentication_temporarily_unavailable';
  readonly retryable = true;

  constructor(readonly retryAt: number | null) {
    super('Authentication is temporarily unavailable while reconnecting.');
    this.name = 'AuthenticationUnavailableError';
  }
}

/** Returns the access token for a request to the cloud service, or null if no user is signed in. */
export async function accessTokenForRequest(
  supervisor: Pick<DesktopSessionSupervisor, 'acquireAccessToken'>,
): Promise<string | null> {
  const { refreshStatus, accessToken, retryAt } = await supervisor.acquireAccessToken();
  if (refreshStatus === 'transient') throw new AuthenticationUnavailableError(retryAt);
  return accessToken;
}

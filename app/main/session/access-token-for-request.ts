import type { DesktopSessionSupervisor } from './desktop-session-supervisor';

/** The sign-in cannot be renewed for the moment; the same request may succeed later. */
export class AuthenticationUnavailableError extends Error {
  readonly code = 'authentication_temporarily_unavailable';
  readonly retryable = true;

  constructor(readonly retryAt: number | null) {
    super('Authentication is temporarily unavailable while reconnecting.');
    this.name = 'AuthenticationUnavailableError';
  }
}

/** The token for one request to the cloud service; null when nobody is signed in. */
export async function accessTokenForRequest(
  supervisor: Pick<DesktopSessionSupervisor, 'acquireAccessToken'>,
): Promise<string | null> {
  const { refreshStatus, accessToken, retryAt } = await supervisor.acquireAccessToken();
  if (refreshStatus === 'transient') throw new AuthenticationUnavailableError(retryAt);
  return accessToken;
}

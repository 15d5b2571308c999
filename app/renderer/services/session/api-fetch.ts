import { withAbortSignal } from '../../../../base/common/deadline';
import { createFence } from '../../../../base/common/fence';
import type { DeviceIdentity } from '../../../features/project-source/contract/checkouts';
import { readApiError, TransientAuthenticationError } from './api-error';
import { authSession } from './auth-session';
import { loadDeviceIdentity } from './device-identity';
import { fetchWithOfflineCache } from './offline-read-cache';
import { whenDrawn } from './page-drawing';
import { errorForLog, logStructured } from './structured-log';
import { API_BASE_URL } from './window-settings';

export interface ApiRequestOptions extends RequestInit {
  /** No token, no renewal, no saved copy. */
  skipAuth?: boolean;
  timeoutMs?: number;
  /** Only the network will do: no saved copy answers. */
  requireFresh?: boolean;
}

const IDENTITY_TIMEOUT_MS = 5000;
const PROVIDERS_PATH = '/auth/providers';

/** What a request adds to send a record. */
export const jsonRequest = (method: 'POST' | 'PUT' | 'PATCH', body: unknown) => ({
  method,
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
});

const authUnavailable = () => {
  const { status, retryAt } = authSession.getLastRefreshState();
  return status === 'transient' ? new TransientAuthenticationError(retryAt) : null;
};

async function send(url: string, path: string, request: RequestInit): Promise<Response> {
  const isLogged = path === PROVIDERS_PATH;
  const facts = { apiBaseUrl: API_BASE_URL, pathname: path, url };
  if (isLogged) logStructured('[apiFetch] request', facts);
  try {
    return await fetch(url, request);
  } catch (error) {
    if (isLogged) {
      logStructured('[apiFetch] request failed', { ...facts, error: errorForLog(error) }, 'warn');
    }
    throw error;
  }
}

/** Sends with the session's token, and once more with a new one when the service refused it. */
async function fetchWithAuth(
  path: string,
  { skipAuth, ...request }: RequestInit & { skipAuth: boolean },
  device: DeviceIdentity | null,
): Promise<Response> {
  const { signal } = request;
  signal?.throwIfAborted();
  const url = path.startsWith('http') ? path : API_BASE_URL + path;

  const attempt = (token: string | null) => {
    const headers = new Headers(request.headers);
    if (path.startsWith('/projects')) {
      if (device) headers.set('X-Vostrel-Device-Id', device.device_id);
      else headers.delete('X-Vostrel-Device-Id');
    }
    if (token && !headers.has('Authorization')) headers.set('Authorization', `Bearer ${token}`);
    return send(url, path, { ...request, headers, credentials: 'include' });
  };
  if (skipAuth) return attempt(null);

  const accountId = () => authSession.getState().user?.id;
  // What one account asks for must never be sent in the name of the next one.
  const isSameAccount = accountId() ? createFence(accountId) : () => true;

  let token = authSession.getAccessToken();
  if (!authSession.isAccessTokenFresh()) token = (await authSession.refresh()) ?? token;
  if (!isSameAccount()) throw new Error('Account changed during cloud request.');
  if (!token) {
    const unavailable = authUnavailable();
    if (unavailable) throw unavailable;
  }
  const response = await attempt(token);
  if (response.status !== 401) return response;

  const renewed = await authSession.refresh({ force: true, refusedToken: token });
  signal?.throwIfAborted();
  if (renewed && isSameAccount()) return attempt(renewed);
  const unavailable = authUnavailable();
  if (unavailable) throw unavailable;
  return response;
}

/** The one road to the cloud service's API. A refusal is an answer, not an error. */
export async function apiFetch(path: string, options: ApiRequestOptions = {}): Promise<Response> {
  const { skipAuth = false, requireFresh = false, timeoutMs, ...request } = options;
  const limits = [request.signal, timeoutMs && AbortSignal.timeout(timeoutMs)].filter(
    (signal): signal is AbortSignal => Boolean(signal),
  );
  const signal = limits.length > 0 ? AbortSignal.any(limits) : undefined;
  if (!request.method && request.priority !== 'high') await whenDrawn();
  const device = await withAbortSignal(
    () => loadDeviceIdentity(false),
    signal ?? AbortSignal.timeout(IDENTITY_TIMEOUT_MS),
  );
  return fetchWithOfflineCache(
    path,
    { ...request, signal, skipAuth, requireFresh },
    (sendSignal) =>
      withAbortSignal(
        () => fetchWithAuth(path, { ...request, signal: sendSignal, skipAuth }, device),
        sendSignal,
      ),
    { deviceId: device?.device_id ?? null },
  );
}

/** The parsed answer; a refusal is thrown as an `ApiResponseError`. */
export async function apiJson<Answer>(path: string, options?: ApiRequestOptions): Promise<Answer> {
  const response = await apiFetch(path, options);
  if (!response.ok) throw await readApiError(response);
  return (await response.json()) as Answer;
}

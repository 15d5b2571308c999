import { withAbortSignal } from '../../../../base/common/deadline';
import { createFence } from '../../../../base/common/fence';
import type { DeviceIdentity } from '../../../features/project-source/contract/checkouts';
import { readApiError, TransientAuthenticationError } from './api-error';
import { authSession } from './auth-session';
import { loadDeviceIdentity } from './device-identity';
import { fetchWithOfflineCache } from './offline-read-cache';
import { waitUntilPageRendered } from './page-rendering';
import { errorForLog, logStructured } from './structured-log';
import { API_BASE_URL } from './window-settings';

export interface ApiRequestOptions extends RequestInit {
  /** Whether to send the request without an access token. The offline cache isn't used then, either. */
  skipAuth?: boolean;
  timeoutMs?: number;
  /** Whether the response must come from the service. If not, it may be a saved copy. */
  requireFresh?: boolean;
}

const IDENTITY_TIMEOUT_MS = 5000;
const PROVIDERS_PATH = '/auth/providers';

/** Returns the options of a request that sends `body` as JSON. */
export const jsonRequest = (method: 'POST' | 'PUT' | 'PATCH', body: unknown) => ({
  method,
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body),
});

const getRenewalError = () => {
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

/**
 * Sends a request with the access token. If the service refuses the token, renews it and sends the request once more.
 */
async function fetchWithAuth(
  path: string,
  { skipAuth, ...request }: RequestInit & { skipAuth: boolean },
  device: DeviceIdentity | null,
): Promise<Response> {
  const { signal } = request;
  signal?.throwIfAborted();
  const url = path.startsWith('http') ? path : API_BASE_URL + path;

  const sendWithToken = (token: string | null) => {
    const headers = new Headers(request.headers);
    if (path.startsWith('/projects')) {
      if (device) headers.set('X-Vostrel-Device-Id', device.device_id);
      else headers.delete('X-Vostrel-Device-Id');
    }
    if (token && !headers.has('Authorization')) headers.set('Authorization', `Bearer ${token}`);
    return send(url, path, { ...request, headers, credentials: 'include' });
  };
  if (skipAuth) return sendWithToken(null);

  const accountId = () => authSession.getState().user?.id;
  const isSameAccount = accountId() ? createFence(accountId) : () => true;

  let token = authSession.getAccessToken();
  if (!authSession.isAccessTokenFresh()) {
    const newToken = await authSession.refresh();
    token = newToken ?? token;
  }
  if (!isSameAccount()) {
    throw new Error('The signed-in account changed during this request. Try again.');
  }
  if (!token) {
    const unavailable = getRenewalError();
    if (unavailable) throw unavailable;
  }
  const response = await sendWithToken(token);
  if (response.status !== 401) return response;

  const renewed = await authSession.refresh({ force: true, refusedToken: token });
  signal?.throwIfAborted();
  if (renewed && isSameAccount()) return sendWithToken(renewed);
  const unavailable = getRenewalError();
  if (unavailable) throw unavailable;
  return response;
}

/**
 * Sends a request to the cloud service's API. All requests go through this function. Returns the response even if the
 * service refuses the request.
 */
export async function apiFetch(path: string, options: ApiRequestOptions = {}): Promise<Response> {
  const { skipAuth = false, requireFresh = false, timeoutMs, ...request } = options;
  const signals: AbortSignal[] = [];
  if (request.signal) signals.push(request.signal);
  if (timeoutMs) signals.push(AbortSignal.timeout(timeoutMs));
  const signal = signals.length > 0 ? AbortSignal.any(signals) : undefined;

  // Delays most read requests while a page is rendering, because their responses could interrupt that.
  if (!request.method && request.priority !== 'high') await waitUntilPageRendered();
  const device = await withAbortSignal(
    () => loadDeviceIdentity(false),
    signal ?? AbortSignal.timeout(IDENTITY_TIMEOUT_MS),
  );
  const sendToService = (sendSignal: AbortSignal | undefined) =>
    withAbortSignal(
      () => fetchWithAuth(path, { ...request, signal: sendSignal, skipAuth }, device),
      sendSignal,
    );
  const cachedRequest = { ...request, signal, skipAuth, requireFresh };
  const deviceId = device?.device_id ?? null;
  return fetchWithOfflineCache(path, cachedRequest, sendToService, { deviceId });
}

/**
 * Sends a request and returns the parsed JSON response. Throws an `ApiResponseError` if the service refuses the
 * request.
 */
export async function apiJson<Answer>(path: string, options?: ApiRequestOptions): Promise<Answer> {
  const response = await apiFetch(path, options);
  if (!response.ok) throw await readApiError(response);
  return (await response.json()) as Answer;
}

import { vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { authSession } from '../session/auth-session';
import { createSessionSnapshot, stubMainProcessBridge } from '../session/session-fixture';
import { API_BASE_URL } from '../session/window-settings';

export interface SentRequest {
  method: string;
  path: string;
  headers: Headers;
  /** The request's body, parsed if it is JSON. */
  body: unknown;
}

const parsed = (body: unknown) => {
  try {
    return typeof body === 'string' ? JSON.parse(body) : body;
  } catch {
    return body;
  }
};

export const createServiceResponse = (body: unknown, status = 200, headers: HeadersInit = {}) =>
  new Response(body instanceof Uint8Array ? new Uint8Array(body) : JSON.stringify(body), {
    status,
    headers,
  });

/**
 * Signs a user in, and replaces the cloud service with the function `respond`. If the function returns a plain value
 * instead of a `Response`, the value becomes the body of a successful response.
 */
export function stubCloudService(respond: (request: SentRequest) => unknown) {
  const bridge = stubMainProcessBridge();
  bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => null);
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot());
  const sent: SentRequest[] = [];
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit) => {
    const request = {
      method,
      path: url.replace(API_BASE_URL, ''),
      headers: new Headers(headers),
      body: parsed(body),
    };
    sent.push(request);
    const response = await respond(request);
    return response instanceof Response ? response : createServiceResponse(response ?? {});
  });
  return { bridge, sent, lines: () => sent.map(({ method, path }) => `${method} ${path}`) };
}

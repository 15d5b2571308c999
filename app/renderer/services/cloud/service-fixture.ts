import { vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { authSession } from '../session/auth-session';
import { snapshotOf, stubBridge } from '../session/session-fixture';
import { API_BASE_URL } from '../session/window-settings';

export interface SentRequest {
  method: string;
  path: string;
  headers: Headers;
  /** Parsed when it is JSON. */
  body: unknown;
}

const parsed = (body: unknown) => {
  try {
    return typeof body === 'string' ? JSON.parse(body) : body;
  } catch {
    return body;
  }
};

export const reply = (body: unknown, status = 200, headers: HeadersInit = {}) =>
  new Response(body instanceof Uint8Array ? new Uint8Array(body) : JSON.stringify(body), {
    status,
    headers,
  });

/** A signed-in window whose service the test plays; a plain value is the body of a good answer. */
export function stubService(answer: (request: SentRequest) => unknown) {
  const bridge = stubBridge();
  bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => null);
  authSession.applyDesktopSessionSnapshot(snapshotOf());
  const sent: SentRequest[] = [];
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit) => {
    const request = {
      method,
      path: url.replace(API_BASE_URL, ''),
      headers: new Headers(headers),
      body: parsed(body),
    };
    sent.push(request);
    const answered = await answer(request);
    return answered instanceof Response ? answered : reply(answered ?? {});
  });
  return { bridge, sent, lines: () => sent.map(({ method, path }) => `${method} ${path}`) };
}

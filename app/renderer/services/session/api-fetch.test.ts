/*
 * Tests `apiFetch` and `apiJson` against a fake `fetch` and a fake bridge to the main process. A
 * test queues responses in `replies`, sets what the bridge answers to token and device requests,
 * and then examines the URLs, headers and tokens that reached `fetch`. The session is shared by
 * all tests, so it is set again before each one.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { FakeBridge } from '../../../bridge/fake-bridge';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { authChannels } from '../../../shared/channels/auth';
import { apiFetch, apiJson } from './api-fetch';
import { authSession } from './auth-session';
import { pauseRequestsWhilePageRenders } from './page-rendering';
import { createSessionSnapshot, SIGNED_OUT, stubMainProcessBridge } from './session-fixture';

const DEVICE = {
  device_id: 'device-1',
  suggested_name: 'Desk',
  platform: 'linux',
  origin_runtime_id: null,
  runtime_generation: null,
};

let bridge: FakeBridge;
let replies: Response[];
/**
 * Hands out the replies in the order of the calls. Once they run out, it fails with a TypeError,
 * as `fetch` does for a network error, so an unexpected extra request doesn't go unnoticed as a
 * success.
 */
const request = vi.fn(async (_url: string, _request: RequestInit) => {
  const reply = replies.shift();
  if (!reply) throw new TypeError('Failed to fetch');
  return reply;
});

/**
 * A string is sent unchanged, so '<html>' becomes a body that isn't valid JSON.
 */
const reply = (body: unknown, status = 200) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });

const sentHeaders = (call: number) => new Headers(request.mock.calls[call]?.[1].headers);
const sentTokens = () =>
  request.mock.calls.map((_, call) => sentHeaders(call).get('Authorization'));

beforeEach(() => {
  bridge = stubMainProcessBridge();
  bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => DEVICE);
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot());
  replies = [];
  // Forgets the recorded calls but keeps the implementation, so `mock.calls[0]` is the first
  // request of the current test.
  request.mockClear();
  vi.stubGlobal('fetch', request);
});

afterEach(() => vi.unstubAllGlobals());

describe('apiFetch', () => {
  // A path is appended to the service's address, while a complete URL stays as it is. Of these
  // three requests, only the one for projects carries the device ID.
  it.each([
    ['/projects?local_view=true', 'http://localhost:8000/projects?local_view=true', 'device-1'],
    ['/chat/other', 'http://localhost:8000/chat/other', null],
    ['https://files.example/a', 'https://files.example/a', null],
  ])('sends the request for %s to the URL %s with the device ID %s', async (path, url, device) => {
    replies.push(reply([]));
    await apiFetch(path);
    expect(request.mock.calls[0]?.[0]).toBe(url);
    expect(sentHeaders(0).get('X-Vostrel-Device-Id')).toBe(device);
    expect(sentHeaders(0).get('Authorization')).toBe('Bearer token-1');
    expect(request.mock.calls[0]?.[1].credentials).toBe('include');
  });

  it('sends no device ID if it is unknown', async () => {
    bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => null);
    replies.push(reply([]));
    // The caller's own device header has to disappear too, so 'guess' must not take the place of
    // the unknown ID.
    await apiFetch('/projects/capabilities', { headers: { 'X-Vostrel-Device-Id': 'guess' } });
    expect(sentHeaders(0).has('X-Vostrel-Device-Id')).toBe(false);
  });

  it('delays read requests while a page is rendering, but sends changes at once', async () => {
    // The read request is started first but not awaited, since it can't finish before `end` is
    // called. The recorded methods then show that the later POST overtook it.
    const end = pauseRequestsWhilePageRenders();
    replies.push(reply([]), reply([]));
    const question = apiFetch('/chat/other');
    await apiFetch('/chat/other', { method: 'POST' });
    expect(request.mock.calls.map(([, { method }]) => method)).toEqual(['POST']);
    end();
    await question;
    expect(request).toHaveBeenCalledTimes(2);
  });

  it('sends nothing if the request times out while the device ID is being loaded', async () => {
    // This promise never settles, so only the timeout of 5 ms can end the wait for the device ID.
    bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => new Promise(() => {}));
    await expect(apiFetch('/projects', { timeoutMs: 5 })).rejects.toThrow();
    expect(request).not.toHaveBeenCalled();
  });
});

describe('apiFetch after a 401 response', () => {
  it('renews the token once for all requests that were refused with it', async () => {
    let renewals = 0;
    bridge.answer(authChannels.reportUnauthorized, () => {
      renewals++;
      return createSessionSnapshot({ accessToken: 'token-2', generation: 2 });
    });
    // The first two replies refuse both requests with token-1. The other two answer the repeated
    // requests with token-2: one succeeds and one is refused again. That second 401 is returned to
    // the caller and causes no further renewal, so `renewals` stays at 1.
    replies.push(reply({}, 401), reply({}, 401), reply({}), reply({}, 401));
    const answers = await Promise.all([apiFetch('/one'), apiFetch('/two')]);
    expect(answers.map(({ status }) => status)).toEqual([200, 401]);
    expect(renewals).toBe(1);
    expect(sentTokens()).toEqual([1, 1, 2, 2].map((token) => `Bearer token-${token}`));
  });

  it('uses the current token if it was renewed during the request', async () => {
    const reported: unknown[] = [];
    // The token's number follows from the count of reports: the first gives token-2, and a second
    // would give token-3 and break the check of the sent tokens.
    bridge.answer(authChannels.reportUnauthorized, (generation) => {
      reported.push(generation);
      return createSessionSnapshot({ accessToken: `token-${reported.length + 1}`, generation: 2 });
    });
    // The executor of a promise runs at once, so this placeholder is replaced by the real
    // `resolve` before the test calls it.
    let refuseLate = (_reply: Response) => {};
    const lateRefusal = new Promise<Response>((resolve) => {
      refuseLate = resolve;
    });
    request.mockImplementationOnce(() => lateRefusal);
    const slow = apiFetch('/slow');
    // The slow request must have been sent with token-1 before the quick one starts. Otherwise the
    // quick one could receive the reply that is held back.
    await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(1));

    // The quick request uses the first two replies, a refusal and a success after the renewal. The
    // third is for the repeated slow request, which finds token-2 already in the session and
    // therefore reports nothing.
    replies.push(reply({}, 401), reply({}), reply({}));
    expect((await apiFetch('/quick')).status).toBe(200);
    refuseLate(reply({}, 401));
    expect((await slow).status).toBe(200);
    expect(reported).toEqual([1]);
    expect(sentTokens()).toEqual([1, 1, 2, 2].map((token) => `Bearer token-${token}`));
  });

  it('doesn’t renew the token if the request was sent without one', async () => {
    vi.spyOn(console, 'info').mockImplementation(() => {});
    replies.push(reply({}, 401));
    expect((await apiFetch('/auth/providers', { skipAuth: true })).status).toBe(401);
    expect(sentTokens()).toEqual([null]);
    expect(request).toHaveBeenCalledTimes(1);
  });

  it('throws an error that says when the token can be refreshed again', async () => {
    // The renewal fails only for now, so the caller gets an error that can be retried instead of
    // the 401 response. Its `retryAt` of 42 comes from the snapshot.
    bridge.answer(authChannels.reportUnauthorized, () =>
      createSessionSnapshot({ refreshStatus: 'transient', retryAt: 42 }),
    );
    replies.push(reply({}, 401));
    await expect(apiFetch('/one')).rejects.toMatchObject({
      name: 'TransientAuthenticationError',
      retryAt: 42,
      retryable: true,
    });
  });

  it('doesn’t repeat the request if another user has signed in', async () => {
    bridge.answer(authChannels.reportUnauthorized, () =>
      createSessionSnapshot({ accessToken: 'token-of-bob', user: { id: 'bob' } }),
    );
    // The second reply would turn a repeated request into a 200, so the status 401 and the single
    // token both show that the change wasn't sent in the other user's name.
    replies.push(reply({}, 401), reply({}));
    expect((await apiFetch('/chat/conversations', { method: 'POST' })).status).toBe(401);
    expect(sentTokens()).toEqual(['Bearer token-1']);
  });
});

describe('apiFetch with an expired token', () => {
  beforeEach(() => {
    // Runs after the outer `beforeEach` and replaces its session. Without a known expiry time, the
    // token counts as expired, so a new one is requested before sending.
    authSession.applyDesktopSessionSnapshot(createSessionSnapshot({ expiresAt: null }));
  });

  it('renews the token before it sends the request', async () => {
    bridge.answer(authChannels.acquireAccessToken, () =>
      createSessionSnapshot({ accessToken: 'token-2' }),
    );
    replies.push(reply({}));
    await apiFetch('/one');
    expect(sentTokens()).toEqual(['Bearer token-2']);
  });

  it('sends the old token if no new one is available', async () => {
    bridge.answer(authChannels.acquireAccessToken, () =>
      createSessionSnapshot({ refreshStatus: 'transient' }),
    );
    replies.push(reply({}));
    await apiFetch('/one');
    expect(sentTokens()).toEqual(['Bearer token-1']);
  });

  // The message is checked because `replies` is empty: a request that was sent would also reject,
  // but with 'Failed to fetch'.
  it('sends nothing if another user signs in while the token is renewed', async () => {
    bridge.answer(authChannels.acquireAccessToken, () =>
      createSessionSnapshot({ accessToken: 'token-of-bob', user: { id: 'bob' } }),
    );
    await expect(apiFetch('/one', { method: 'DELETE' })).rejects.toThrow(
      'signed-in account changed',
    );
    expect(request).not.toHaveBeenCalled();
  });
});

it('apiFetch sends no token if no user is signed in', async () => {
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT));
  replies.push(reply({}));
  await apiFetch('/one');
  expect(sentTokens()).toEqual([null]);
});

// The message may be the value of `error` or `detail` itself or a field within it, and
// `error_code` stands in for a missing `code`. Empty text, a list and a body that isn't JSON
// contain no usable message, so the status line is used. It ends in a space because these
// responses have no status text.
it.each([
  [{ error: 'Taken.' }, 409, 'Taken.', undefined],
  [{ detail: { message: 'Gone.', code: 'gone' } }, 404, 'Gone.', 'gone'],
  [{ error: { message: 'No.', error_code: 'nope' } }, 400, 'No.', 'nope'],
  [{ error: '' }, 400, 'HTTP 400: ', undefined],
  [{ detail: [{ message: 'In a list.' }] }, 422, 'HTTP 422: ', undefined],
  ['<html>', 500, 'HTTP 500: ', undefined],
])(
  'apiJson throws an error with message and code for the response %j',
  async (body, status, message, code) => {
    replies.push(reply(body, status));
    await expect(apiJson('/one')).rejects.toMatchObject({
      name: 'ApiResponseError',
      message,
      status,
      code,
    });
  },
);

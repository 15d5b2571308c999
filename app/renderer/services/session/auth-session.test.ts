/*
 * Tests the session store on its two paths: copying the session of a stubbed main process, and
 * renewing the token itself with a stubbed `fetch`. Each test gets a new store whose notifications
 * are collected in `seen`. Time is faked, because expiry and the wait after failures are both
 * computed from the current time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { AuthSessionStore, type AuthState } from './auth-session';
import { createSessionSnapshot, SIGNED_OUT, stubMainProcessBridge } from './session-fixture';

const USER = { id: 'ada', display_name: 'Ada' };

let store: AuthSessionStore;
let seen: AuthState[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  store = new AuthSessionStore();
  seen = [];
  store.subscribe((state) => seen.push(state));
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe('AuthSessionStore in the application', () => {
  it('doesn’t notify its listeners if only the token has changed', () => {
    store.applyDesktopSessionSnapshot(createSessionSnapshot());
    expect(seen).toMatchObject([{ user: USER, status: 'authenticated' }]);

    // `plan` isn't among the compared fields, so the store must keep this very object while it
    // takes over the new token.
    const { user } = store.getState();
    store.applyDesktopSessionSnapshot(
      createSessionSnapshot({ accessToken: 'token-2', user: { ...USER, plan: 'other' } }),
    );
    expect(seen).toHaveLength(1);
    expect(store.getAccessToken()).toBe('token-2');
    expect(store.getState().user).toBe(user);

    // The refresh status isn't part of the state that listeners receive, but a change of it must
    // still notify them.
    store.applyDesktopSessionSnapshot(
      createSessionSnapshot({ refreshStatus: 'transient', retryAt: 5 }),
    );
    expect(seen).toHaveLength(2);
    expect(store.getLastRefreshState()).toEqual({ status: 'transient', retryAt: 5 });
  });

  it('requests a new access token instead of the current one if the option `force` is set', async () => {
    const { answer, sent } = stubMainProcessBridge();
    // The first refresh stores generation 7, which the forced one must then send back with
    // `reportUnauthorized`.
    answer(authChannels.acquireAccessToken, () => createSessionSnapshot({ generation: 7 }));
    answer(authChannels.reportUnauthorized, () =>
      createSessionSnapshot({ accessToken: 'token-8' }),
    );
    answer(authChannels.retrySession, () => createSessionSnapshot({ refreshStatus: 'transient' }));

    expect(await store.refresh()).toBe('token-1');
    expect(await store.refresh({ force: true })).toBe('token-8');
    // `bypassBackoff` takes precedence over `force`, so this calls `retrySession`. The result is
    // null because the snapshot's refresh status isn't “ok”, whatever token it holds.
    expect(await store.refresh({ force: true, bypassBackoff: true })).toBeNull();
    expect(sent).toEqual([
      { channel: 'auth:acquire-access-token', args: [] },
      { channel: 'auth:report-unauthorized', args: [7] },
      { channel: 'auth:retry-session', args: [] },
    ]);
  });

  it('sends only one request for simultaneous calls of `refresh` with the same options', async () => {
    const { answer, sent } = stubMainProcessBridge();
    answer(authChannels.acquireAccessToken, () => createSessionSnapshot());
    answer(authChannels.reportUnauthorized, () =>
      createSessionSnapshot({ accessToken: 'token-2' }),
    );
    // Calls are shared only among those with the same `force`. These four therefore make two
    // requests, and an ordinary call doesn't receive the token of a forced one.
    const tokens = await Promise.all([
      store.refresh(),
      store.refresh(),
      store.refresh({ force: true }),
      store.refresh({ force: true }),
    ]);
    expect(tokens).toEqual(['token-1', 'token-1', 'token-2', 'token-2']);
    expect(sent).toHaveLength(2);
  });

  it('requests nothing after the session has ended', async () => {
    const { sent } = stubMainProcessBridge();
    // A signed-out snapshot blocks renewal altogether, and `force` doesn't lift that.
    store.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT));
    expect(await store.refresh({ force: true })).toBeNull();
    expect(sent).toEqual([]);
  });
});

describe('AuthSessionStore in a browser', () => {
  const answers: (Response | Error)[] = [];
  // Hands out the queued answers in order. An `Error` in the queue, or an empty queue, acts like a
  // failed connection.
  const request = vi.fn(async () => {
    const answer = answers.shift() ?? new Error('No answer left');
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });

  // `fetch` has to be replaced for each test, because the `afterEach` above removes all stubbed
  // globals. The bridge isn't stubbed here, which leads the store to its browser path.
  beforeEach(() => {
    answers.length = 0;
    request.mockClear();
    vi.stubGlobal('fetch', request);
  });

  it('renews the token with the session cookie, and reports when it will expire', async () => {
    answers.push(json({ access_token: 'fresh', expires_in: 60 }));
    expect(await store.refresh()).toBe('fresh');
    expect(store.getState().status).toBe('authenticated');
    expect(store.isAccessTokenFresh()).toBe(true);
    // The token lasts 60 seconds and stops counting as fresh 30 seconds before its end. At exactly
    // 30 seconds it's already stale.
    vi.advanceTimersByTime(30_000);
    expect(store.isAccessTokenFresh()).toBe(false);
  });

  it('waits longer after each failure, unless the user asks for a retry', async () => {
    // Seconds to wait after each failure in a row: doubled each time until the limit of 60 is
    // reached.
    const waits = [5, 10, 20, 40, 60, 60];
    for (const seconds of waits) {
      answers.push(new TypeError('offline'));
      expect(await store.refresh()).toBeNull();
      expect(store.getLastRefreshState()).toEqual({
        status: 'transient',
        retryAt: Date.now() + seconds * 1000,
      });
      // One millisecond before the end of the wait, a refresh must still return null without a
      // request. The count after the loop proves that: six requests for twelve calls.
      vi.advanceTimersByTime(seconds * 1000 - 1);
      expect(await store.refresh()).toBeNull();
      vi.advanceTimersByTime(1);
    }
    expect(request).toHaveBeenCalledTimes(waits.length);
    // The 503 starts another wait. The second call gets through only because it sets
    // `bypassBackoff`.
    answers.push(json({}, 503), json({ access_token: 'back', expires_in: 60 }));
    await store.refresh();
    expect(await store.refresh({ bypassBackoff: true })).toBe('back');
  });

  it.each([401, 403])(
    'ends the session if the service refuses to renew it (status %i)',
    async (status) => {
      store.setSession(USER, 'old', 60);
      answers.push(
        json({ detail: 'revoked' }, status),
        json({ access_token: 'x', expires_in: 60 }),
      );
      expect(await store.refresh()).toBeNull();
      expect(store.getState().status).toBe('unauthenticated');
      expect(store.getLastRefreshState().status).toBe('reauth_required');
      // `bypassBackoff` skips the wait after a failure, but not the block after the end of a
      // session.
      expect(await store.refresh({ bypassBackoff: true })).toBeNull();
      store.setSession(USER, 'new', 60);
      expect(await store.refresh()).toBe('x');
    },
  );

  it.each([
    ['no JSON', () => new Response('<html>')],
    ['no token', () => json({ expires_in: 60 })],
  ])('treats a response with %s as a failure', async (_name, answer) => {
    answers.push(answer());
    expect(await store.refresh()).toBeNull();
    // This call sends nothing, which shows that the unusable response has started a wait just as a
    // failed connection does.
    expect(await store.refresh()).toBeNull();
    expect(request).toHaveBeenCalledTimes(1);
  });

  it('ignores a token that arrives after the user has signed out', async () => {
    store.setSession(USER, 'old', 60);
    // Replaced by the promise's `resolve`, so that the test decides when the response arrives.
    let deliver = (_response: Response) => {};
    const answer = new Promise<Response>((resolve) => {
      deliver = resolve;
    });
    request.mockImplementationOnce(() => answer);
    const refreshed = store.refresh();
    // Ends the session while the renewal is pending. The late token must not sign the user in
    // again.
    store.clear();
    deliver(json({ access_token: 'late', expires_in: 60 }));
    expect(await refreshed).toBeNull();
    expect(store.getAccessToken()).toBeNull();
  });
});

it('the session keeps the reason why the user has to sign in again', () => {
  store.requireReauthentication('Expired.');
  // Without the exception in `markStatus`, this would replace the status that goes with the
  // reason.
  store.markStatus('unauthenticated');
  expect(store.getState()).toMatchObject({
    user: null,
    status: 'reauthentication_required',
    reauthenticationReason: 'Expired.',
  });
});

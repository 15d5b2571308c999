/*
 * Runs the session code against a fake `fetch` for an ordinary browser, and against a stubbed
 * bridge for the desktop application. The tests share the `authSession` object, so it is reset
 * before each of them and cleared afterwards. They set the responses in `service` or on the
 * bridge, start a recovery, and then check the resulting status and which requests were sent. A
 * refusal has to end the session, while a failed connection must leave the status unknown.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { authSession } from './auth-session';
import { keepSessionAlive } from './keep-session-alive';
import { createSessionSnapshot, SIGNED_OUT, stubMainProcessBridge } from './session-fixture';
import { bootstrapAuthSession, recoverAuthSession, takeHashAccessToken } from './session-recovery';

const ADA = { id: 'ada', display_name: 'Ada' };

/**
 * The service's response to each path. An object is sent as JSON, and a number is the status of a refusal. If a path is
 * missing, the connection fails.
 */
let service: Record<string, object | number | undefined>;
/**
 * Looks only at the path, so host and query don't matter. Builds a new response for each call,
 * because a body can be read only once.
 */
const request = vi.fn(async (url: string, _request?: RequestInit) => {
  const answer = service[new URL(url).pathname];
  if (answer === undefined) throw new TypeError('Failed to fetch');
  if (typeof answer === 'number') return new Response('{}', { status: answer });
  return new Response(JSON.stringify(answer));
});

/**
 * The status comes after the spread, because `SIGNED_OUT` would otherwise set it to
 * `unauthenticated`.
 */
const reset = () => {
  authSession.applyDesktopSessionSnapshot(
    createSessionSnapshot({ ...SIGNED_OUT, status: 'unknown' }),
  );
};

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Until a test sets its own responses, every request fails like a lost connection.
  service = {};
  request.mockClear();
  vi.stubGlobal('fetch', request);
  window.history.replaceState(null, '', '/');
  reset();
});

afterEach(() => {
  authSession.clear();
  vi.useRealTimers();
  // Also removes a stubbed bridge, so the next test starts in an ordinary browser again.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe('bootstrapAuthSession', () => {
  const renewed = { access_token: 'new', expires_in: 60 };

  // The cases differ in where the chain of renewal and profile request stops. With a 403 for the
  // profile, the session is cleared. With no entry for `/auth/me`, the request throws instead,
  // which proves nothing about the session, so the status is `unknown`.
  it.each([
    [
      'finds a signed-in user',
      { '/auth/refresh': renewed, '/auth/me': { user: ADA } },
      'authenticated',
    ],
    [
      'ends the session if the profile is refused',
      { '/auth/refresh': renewed, '/auth/me': 403 },
      'unauthenticated',
    ],
    [
      'leaves the state unknown if the profile can’t be loaded',
      { '/auth/refresh': renewed },
      'unknown',
    ],
    ['leaves the state unknown without a connection', {}, 'unknown'],
    [
      'ends the session if the service refuses to renew it',
      { '/auth/refresh': 401 },
      'unauthenticated',
    ],
  ])(
    'determines in a browser whether the user is signed in: %s',
    async (_case, answers, status) => {
      service = answers;
      const user = await bootstrapAuthSession();
      expect(authSession.getState().status).toBe(status);
      expect(user).toEqual(status === 'authenticated' ? ADA : null);
    },
  );

  it('reads the token from the page’s address, and removes it there', async () => {
    service = { '/auth/me': { user: ADA } };
    // Only the part after `#` may disappear: the query and the history state are checked below.
    window.history.replaceState({ kept: 1 }, '', '/chat/c1?x=1#access_token=t&expires_in=60');
    expect(await bootstrapAuthSession()).toEqual(ADA);
    // The first request already carries the token from the address, so it was stored before the
    // profile was loaded.
    expect(new Headers(request.mock.calls[0]?.[1]?.headers).get('Authorization')).toBe('Bearer t');
    expect(window.location.href).toMatch(/\/chat\/c1\?x=1$/);
    expect(window.history.state).toEqual({ kept: 1 });
  });

  it('leaves an address with an incomplete token unchanged', () => {
    // `expires_in` is missing, so the function returns before it changes the address.
    window.history.replaceState(null, '', '/#access_token=t');
    expect(takeHashAccessToken()).toBeNull();
    expect(window.location.hash).toBe('#access_token=t');
  });

  it('returns the user who is signed in according to the main process', async () => {
    const { answer } = stubMainProcessBridge();
    // The bridge has no answer for this channel yet, so the user stays unknown. The second call
    // succeeds, and neither falls back to `fetch`.
    expect(await bootstrapAuthSession()).toBeNull();
    expect(authSession.getState().status).toBe('unknown');
    answer(authChannels.bootstrapSession, () => createSessionSnapshot());
    expect(await bootstrapAuthSession()).toEqual(ADA);
    expect(request).not.toHaveBeenCalled();
  });
});

describe('the session', () => {
  it('is checked with increasing delays while the service doesn’t respond', async () => {
    vi.useFakeTimers();
    // Read after the clock is faked, so the differences count only the time that the test
    // advances.
    const started = Date.now();
    const attempts: number[] = [];
    vi.spyOn(authSession, 'refresh').mockImplementation(async () => {
      attempts.push((Date.now() - started) / 1000);
      return null;
    });
    vi.spyOn(authSession, 'getLastRefreshState').mockReturnValue({
      status: 'transient',
      retryAt: null,
    });
    const stop = keepSessionAlive();
    await vi.advanceTimersByTimeAsync(190_000);
    // The waits are 2, 4, 8, 16, 32, 60 and 60 seconds: they double up to a limit of one minute.
    // The next attempt would come at 242 seconds, within the time that passes after `stop`.
    expect(attempts).toEqual([2, 6, 14, 30, 62, 122, 182]);
    stop();
    await vi.advanceTimersByTimeAsync(120_000);
    expect(attempts).toHaveLength(7);
  });

  it('is checked by the main process when the user returns to the window', async () => {
    const { answer, sent } = stubMainProcessBridge();
    let resume = (_snapshot: ReturnType<typeof createSessionSnapshot>) => {};
    // Stays pending until `resume` is called, so that all three events below arrive while the
    // first check is still running.
    const resumed = new Promise<ReturnType<typeof createSessionSnapshot>>((resolve) => {
      resume = resolve;
    });
    answer(authChannels.resumeSession, () => resumed);
    const stop = keepSessionAlive();
    for (const name of ['focus', 'online', 'focus']) window.dispatchEvent(new Event(name));
    expect(sent).toHaveLength(1);
    resume(createSessionSnapshot());
    await vi.waitFor(() => expect(authSession.getState().status).toBe('authenticated'));
    stop();
    // After `stop`, returning to the window must not send another message.
    window.dispatchEvent(new Event('focus'));
    expect(sent).toHaveLength(1);
  });

  it('is restored by loading the user’s profile if the user is still unknown', async () => {
    service = { '/auth/me': { user: ADA }, '/auth/refresh': { access_token: 't', expires_in: 60 } };
    await recoverAuthSession();
    expect(authSession.getState()).toMatchObject({ status: 'authenticated', user: ADA });
    // By now there is a fresh token and a known user id, so the second recovery only marks the
    // status and needs no request.
    request.mockClear();
    await recoverAuthSession();
    expect(request).not.toHaveBeenCalled();
  });
});

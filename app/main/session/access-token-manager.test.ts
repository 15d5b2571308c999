/*
 * Tests when the access token manager sends a refresh request, what it reports, and which tokens
 * it keeps. Each test builds its own manager over an in-memory `state`, with queued `answers` in
 * place of the server, and then checks the outcome and the number of requests. Time is simulated,
 * so retries happen when a test advances the clock. The cases cover shared requests, temporary
 * failures, the end of a session, a changed system clock and a locked key store.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type AccessTokenManagerOptions, createAccessTokenManager } from './access-token-manager';
import { createTestAccessToken } from './test-tokens';

// The fake timers also freeze `Date.now()`, which makes token lifetimes and retry times exact. The
// console is silenced because many cases fail on purpose.
beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });
/**
 * The expiry is counted from the simulated time, so this must be called after the fake timers are
 * installed.
 */
const token = (expiresInSeconds: number) =>
  createTestAccessToken({ sub: 'u1', expiresInSeconds }, Date.now());

/**
 * The manager reads and writes `state` through its callbacks, so a test can change the stored
 * token between calls and see what was saved. `options` is spread last and can replace any of the
 * defaults, as the key store test does with `readRefreshToken`.
 */
function createManager(options: Partial<AccessTokenManagerOptions> & { held?: string } = {}) {
  const state = {
    held: options.held ?? (null as string | null),
    stored: 'refresh-1' as string | null,
    requests: 0,
  };
  /** The responses to the next requests, in order. The last one is repeated for all further requests. */
  const answers: (() => Response | Promise<Response>)[] = [
    () => json({ access_token: token(3600) }),
  ];
  const onAccessTokenChanged = vi.fn();
  const onAuthExpired = vi.fn();
  const manager = createAccessTokenManager({
    apiBaseUrl: 'https://api.example/',
    getAccessToken: () => state.held,
    setAccessToken: (value) => {
      state.held = value;
    },
    readRefreshToken: async () => state.stored,
    writeRefreshToken: async (value) => {
      state.stored = value;
    },
    fetchImpl: (async () => {
      // Counted before the answer is produced, so that requests that fail are included.
      state.requests++;
      // Tests put failures in front with `unshift`. After one such failure, the first request gets
      // it and later ones get the default answer, a token valid for 3600 seconds.
      const [answer] = answers.length > 1 ? answers.splice(0, 1) : answers;
      return answer?.();
    }) as typeof fetch,
    // Removes the randomness from the retry delays. The expected waits of exactly 1000 and 2000 ms
    // depend on it.
    random: () => 1,
    onAccessTokenChanged,
    onAuthExpired,
    ...options,
  });
  return { manager, state, answers, onAccessTokenChanged, onAuthExpired };
}

// Each row gives the seconds left and the expected requests. The limit is inclusive: a token with
// exactly 120 seconds left is renewed, one with 121 is kept.
it.each([
  [121, 0],
  [120, 1],
])('refreshing a token that expires in %i seconds sends %i requests', async (seconds, requests) => {
  const { manager, state } = createManager({ held: token(seconds) });
  expect(await manager.refreshAccessToken()).toMatchObject({ status: 'ok' });
  expect(state.requests).toBe(requests);
});

describe('simultaneous refreshes of the access token', () => {
  it('send one request for all normal refreshes and one for all forced refreshes', async () => {
    const { manager, state, onAccessTokenChanged } = createManager();
    // All four calls start before any of them is awaited. The normal pair shares the first request
    // and gets generation 1. The forced pair doesn't settle for that result, but shares a second
    // request and gets generation 2.
    const calls = [
      manager.refreshAccessToken(),
      manager.refreshAccessToken(),
      manager.refreshAccessToken({ force: true }),
      manager.refreshAccessToken({ force: true }),
    ];
    const outcomes = await Promise.all(calls);
    expect(state.requests).toBe(2);
    expect(outcomes.map(({ generation }) => generation)).toEqual([1, 1, 2, 2]);
    expect(onAccessTokenChanged).toHaveBeenCalledTimes(2);
  });
});

describe('a temporary failure to refresh the access token', () => {
  it('is retried after increasing delays, with no requests in between', async () => {
    const { manager, state, answers } = createManager({ held: token(60) });
    const failure = () => json({ detail: 'Come back later.' }, 503);
    // Three failures are followed by the default success, so the fourth request is the one that
    // ends the series.
    answers.unshift(failure, failure, failure);
    expect(await manager.refreshAccessToken({ force: true })).toMatchObject({
      status: 'transient',
      reason: 'Come back later.',
      retryAt: Date.now() + 1000,
    });
    expect(await manager.refreshAccessToken({ force: true })).toMatchObject({
      reason: 'Authentication refresh is waiting to retry.',
    });
    // The held token still has 60 seconds left. During the wait, a normal refresh therefore
    // succeeds with that token and sends nothing, while the forced one above is turned away.
    expect(await manager.refreshAccessToken()).toMatchObject({ status: 'ok' });
    expect(state.requests).toBe(1);
    await vi.advanceTimersByTimeAsync(1000);
    expect(state.requests).toBe(2);
    // The second failure doubles the wait to 2000 ms, so 1999 ms later there must still be no
    // third request.
    await vi.advanceTimersByTimeAsync(1999);
    expect(state.requests).toBe(2);
    // Lets the next refresh start immediately instead of at the next scheduled attempt.
    manager.allowImmediateRefresh();
    await manager.refreshAccessToken({ force: true });
    expect(state.requests).toBe(3);
    // The third request failed as well, yet the fourth comes within 1000 ms rather than after a
    // still longer wait.
    await vi.advanceTimersByTimeAsync(1000);
    expect(state.requests).toBe(4);
    expect(manager.getState()).toMatchObject({ consecutiveFailures: 0, nextRetryAt: 0 });
  });

  // Each row pairs an answer with the reason it must produce. The 401 row has a plain text body
  // instead of JSON, and counts as temporary. A 401 with a JSON body ends the session, as the next
  // group shows.
  it.each([
    [
      () => Promise.reject(new Error('offline')),
      'Authentication refresh is temporarily unavailable.',
    ],
    [() => json({}, 404), 'Authentication refresh returned HTTP 404.'],
    [() => new Response('Another program', { status: 401 }), 'Another program'],
    [() => new Response('<html>'), 'Authentication refresh returned an invalid response.'],
    [() => json({ access_token: '' }), 'Authentication refresh returned no access token.'],
  ])('is reported with a reason, and keeps the refresh token (case %#)', async (answer, reason) => {
    const { manager, answers, state } = createManager();
    answers.unshift(answer);
    expect(await manager.refreshAccessToken()).toMatchObject({ status: 'transient', reason });
    expect(state.stored).toBe('refresh-1');
  });
});

describe('the end of a session', () => {
  it('prevents further refreshes until the next sign-in if the refresh token was rejected', async () => {
    const { manager, state, answers, onAuthExpired } = createManager({ held: token(10) });
    // A 401 with a JSON body means that the refresh token itself was rejected. Both tokens are
    // dropped, and the second call, although forced, repeats the outcome without a request, so the
    // count stays at 1.
    answers.unshift(() => json({}, 401));
    const reason = 'Your session has expired. Please sign in again.';
    const outcome = { status: 'reauth_required', reauthenticationRequired: true, reason };
    expect(await manager.refreshAccessToken()).toMatchObject(outcome);
    expect(await manager.refreshAccessToken({ force: true })).toMatchObject(outcome);
    expect(state).toEqual({ held: null, stored: null, requests: 1 });
    expect(onAuthExpired.mock.calls).toEqual([[reason]]);
    // A new refresh token alone isn't enough: the manager remembers the rejection until it is
    // reset.
    manager.resetForSessionChange();
    state.stored = 'refresh-2';
    expect(await manager.refreshAccessToken()).toMatchObject({ status: 'ok' });
  });

  it('discards the new access token if a token refresh was still running', async () => {
    const { manager, state, answers, onAccessTokenChanged } = createManager();
    // The reset happens inside the answer, that is, after the request was sent and before its
    // result arrives. The late result belongs to the old session, so neither its access token nor
    // `refresh-2` may be saved.
    answers.unshift(() => {
      manager.resetForSessionChange();
      return json({ access_token: token(3600), refresh_token: 'refresh-2' });
    });
    expect(await manager.refreshAccessToken()).toMatchObject({ status: 'no_session' });
    expect(state).toEqual({ held: null, stored: 'refresh-1', requests: 1 });
    expect(onAccessTokenChanged).not.toHaveBeenCalled();
  });

  it('is detected if the saved refresh token has disappeared while the user is signed in', async () => {
    const { manager, state } = createManager({ held: token(10) });
    // The same missing refresh token has two meanings. With an access token held, a session has
    // been lost and the user must sign in again. With none held, as in the second manager, there
    // was no session to begin with.
    state.stored = null;
    expect(await manager.refreshAccessToken()).toMatchObject({ status: 'reauth_required' });
    expect(
      await createManager({ readRefreshToken: async () => null }).manager.refreshAccessToken(),
    ).toMatchObject({
      status: 'no_session',
    });
  });
});

it('a token refresh is retried in time even if the system clock is set back', async () => {
  const { manager, state, answers } = createManager();
  answers.unshift(() => json({}, 503));
  expect(await manager.refreshAccessToken()).toMatchObject({ status: 'transient' });
  // Puts the clock back an hour while the retry is pending. A retry that waited for the old
  // wall-clock time would now be an hour late, but it must still come within 5 seconds.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(state.requests).toBe(2);
  expect(state.held).not.toBeNull();
});

it("until the saved refresh token can be read, the session reports the system's key store as unavailable", async () => {
  let isLocked = true;
  const { manager } = createManager({
    readRefreshToken: async () => {
      if (isLocked) throw new Error('The key store is locked.');
      return 'refresh-1';
    },
  });
  await manager.refreshAccessToken();
  expect(manager.getState().isKeyStoreAway).toBe(true);
  isLocked = false;
  // Nothing calls the manager here: its own scheduled retry reads the key store again and clears
  // the flag.
  await vi.advanceTimersByTimeAsync(5000);
  expect(manager.getState().isKeyStoreAway).toBe(false);
});

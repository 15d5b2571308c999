/*
 * Runs the supervisor, together with its real access token manager, against a simulated cloud
 * service and storage in memory. `createSupervisor` returns the supervisor with the objects that
 * control and record its surroundings, and `signIn` also completes a ticket sign-in. Tests replace
 * entries of `answers` to change what the service responds, then inspect the snapshot, the stored
 * data and the recorded requests. Some hold a response back in a promise, to fix the order in
 * which overlapping operations finish.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DesktopProfile } from './desktop-profile-storage';
import {
  DesktopSessionSupervisor,
  type DesktopSessionSupervisorOptions,
} from './desktop-session-supervisor';
import { createTestAccessToken } from './test-tokens';

// Hides the log output that the failure cases produce on purpose. `restoreAllMocks` brings the
// console back after each test.
beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

const USER = { id: 'u1', primary_email: 'one@example.com' };
const TICKET = { ticket: 't', clientSessionId: 'c', ticketCodeVerifier: 'v' };

/**
 * Creates a new response for each call, because the body of a `Response` can be read only once.
 */
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });
/**
 * The lifetime also makes tokens differ. The sign-in uses 3,600 seconds and the default renewal
 * 7,200, so the renewed token counts as a new one and increases the generation.
 */
const tokenOf = (sub: string, expiresInSeconds = 3600) =>
  createTestAccessToken({ sub, expiresInSeconds });
const sessionOf = (sub: string, refreshToken = 'refresh-1') => ({
  user: { ...USER, id: sub },
  access_token: tokenOf(sub),
  refresh_token: refreshToken,
});

type Endpoint = '/auth/refresh' | '/auth/session/exchange' | '/auth/me' | '/auth/logout';

/**
 * Starts with empty storage and no session. `options` comes last in the constructor call, so a
 * test can override any of the defaults.
 */
function createSupervisor(options: Partial<DesktopSessionSupervisorOptions> = {}) {
  const stored = { refreshToken: null as string | null, profile: null as DesktopProfile | null };
  const requests: { endpoint: string; body: Record<string, string> }[] = [];
  // Looked up by endpoint at each request, so a test can replace an answer between two steps.
  const answers: Record<Endpoint, () => Response | Promise<Response>> = {
    '/auth/refresh': () => json({ access_token: tokenOf('u1', 7200), refresh_token: 'refresh-2' }),
    '/auth/session/exchange': () => json(sessionOf('u1')),
    '/auth/me': () => json({ user: USER }),
    '/auth/logout': () => json({}),
  };
  const reasons: string[] = [];
  const assigned = vi.fn();
  const supervisor = new DesktopSessionSupervisor({
    apiBaseUrl: 'https://api.example/',
    // Reads `stored` at the time of the call. A test can therefore fill the storage after the
    // supervisor has been created, but before it calls `bootstrap`.
    readProfile: () => stored.profile,
    writeProfile: (profile) => {
      stored.profile = profile;
    },
    readRefreshToken: async () => stored.refreshToken,
    writeRefreshToken: async (token) => {
      stored.refreshToken = token;
    },
    fetchImpl: (async (url: string, init: RequestInit) => {
      // The base is removed without its trailing slash, so the endpoint keeps its leading slash
      // and matches the keys of `answers`.
      const endpoint = url.replace('https://api.example', '') as Endpoint;
      // The profile request has no body, so it is recorded as an empty object.
      requests.push({ endpoint, body: JSON.parse(String(init.body ?? '{}')) });
      return answers[endpoint]();
    }) as typeof fetch,
    onAccessTokenAssigned: assigned,
    onAccessTokenChanged: (reason) => {
      reasons.push(reason);
    },
    ...options,
  });
  const count = (endpoint: Endpoint) =>
    requests.filter((each) => each.endpoint === endpoint).length;
  return { supervisor, stored, requests, answers, reasons, assigned, count };
}

async function signIn(options: Partial<DesktopSessionSupervisorOptions> = {}) {
  const run = createSupervisor(options);
  await run.supervisor.completeOAuthTicket(TICKET);
  return run;
}

describe('a sign-in', () => {
  it('exchanges its ticket for a session, which is restored after a restart', async () => {
    const { supervisor, stored, requests, reasons } = await signIn();
    // The payload's camel case names must arrive in snake case.
    expect(requests[0]?.body).toEqual({
      ticket: 't',
      client_session_id: 'c',
      ticket_code_verifier: 'v',
    });
    // The generation starts at 0, and the sign-in assigns the first token.
    expect(supervisor.getSnapshot()).toMatchObject({
      status: 'authenticated',
      refreshStatus: 'ok',
      user: USER,
      generation: 1,
    });
    expect(reasons).toEqual(['desktop-oauth-login']);
    // The snapshot carries the access token, but the refresh token must never appear in it.
    expect(JSON.stringify(supervisor.getSnapshot())).not.toContain('refresh-1');

    // Simulates a restart: a new supervisor has no state in memory and gets just the stored
    // refresh token and profile.
    const restarted = createSupervisor();
    Object.assign(restarted.stored, stored);
    // Checks that the stored profile is available before the cloud service has responded.
    expect(await restarted.supervisor.bootstrap()).toMatchObject({
      status: 'authenticated',
      refreshStatus: 'transient',
      user: USER,
      accessToken: null,
      retryAt: 0,
    });
    // `bootstrap` returns before the background renewal has ended, so the test has to wait for the
    // token.
    await vi.waitFor(() => expect(restarted.supervisor.getAccessToken()).not.toBeNull());
    expect(restarted.stored.refreshToken).toBe('refresh-2');
  });

  it('changes nothing if the response is invalid or the token cannot be stored', async () => {
    const run = createSupervisor();
    // Lacks the refresh token, so the answer fails validation before anything is stored.
    run.answers['/auth/session/exchange'] = () => json({ user: USER, access_token: 'x' });
    await expect(run.supervisor.completeOAuthTicket(TICKET)).rejects.toThrow(
      'Authentication returned an incomplete desktop session.',
    );
    run.answers['/auth/session/exchange'] = () => json({}, 410);
    await expect(run.supervisor.completeOAuthTicket(TICKET)).rejects.toThrow(
      'Authentication session exchange returned HTTP 410.',
    );
    // The refresh token is written before the state in memory changes. A failed write must
    // therefore leave the supervisor as it was.
    const full = createSupervisor({
      writeRefreshToken: () => Promise.reject(new Error('disk full')),
    });
    await expect(full.supervisor.completeOAuthTicket(TICKET)).rejects.toThrow('disk full');
    for (const { supervisor } of [run, full]) {
      expect(supervisor.getSnapshot()).toMatchObject({ status: 'unknown', accessToken: null });
    }
  });
});

describe('a rejected access token', () => {
  it('is renewed only if it is still in use', async () => {
    const { supervisor, count } = await signIn();
    // The held token has generation 1, so a rejection of generation 0 concerns a token that is no
    // longer in use.
    await supervisor.reportUnauthorized(0);
    expect(count('/auth/refresh')).toBe(0);
    expect(await supervisor.reportUnauthorized(1)).toMatchObject({ generation: 2 });
    expect(count('/auth/refresh')).toBe(1);
  });

  it('is not renewed twice if it is already being renewed because it expires soon', async () => {
    const { supervisor, answers, count } = createSupervisor();
    // 60 seconds is less than the manager's default margin of 120 seconds, so `acquireAccessToken`
    // starts a renewal.
    answers['/auth/session/exchange'] = () =>
      json({ ...sessionOf('u1'), access_token: tokenOf('u1', 60) });
    await supervisor.completeOAuthTicket(TICKET);
    const renewal = supervisor.acquireAccessToken();
    // Generation 1 is still current when this is called. The supervisor waits for the running
    // renewal, finds generation 2 and sends no second request.
    expect(await supervisor.reportUnauthorized(1)).toMatchObject({
      refreshStatus: 'ok',
      generation: 2,
    });
    await renewal;
    expect(count('/auth/refresh')).toBe(1);
  });

  it('is never replaced with the token of another account', async () => {
    const { supervisor, stored, answers, assigned, count } = await signIn();
    answers['/auth/refresh'] = () =>
      json({ access_token: tokenOf('u2'), refresh_token: 'refresh-of-u2' });
    // Forgets the call made by the sign-in, which assigned a real token and would fail the check
    // below.
    assigned.mockClear();
    await supervisor.reportUnauthorized(1);
    expect(supervisor.getSnapshot()).toMatchObject({
      status: 'reauthentication_required',
      accessToken: null,
      user: null,
      reauthenticationReason: expect.stringContaining('belongs to a different account'),
    });
    await vi.waitFor(() => expect(stored.refreshToken).toBeNull());
    // The second argument is the new token. The token of `u2` must not be announced, but its
    // removal may be.
    expect(assigned.mock.calls.every(([, next]) => next === null)).toBe(true);
    // Checks that this sends no request, because only a new sign-in can help now.
    await supervisor.retryAuthentication();
    expect(count('/auth/refresh')).toBe(1);
    // A completed sign-in lifts the block that the account mismatch caused.
    await supervisor.completeOAuthTicket(TICKET);
    expect(supervisor.getSnapshot()).toMatchObject({ status: 'authenticated' });
  });
});

describe('signing out', () => {
  it('ends the session in the cloud service once, and deletes all stored data', async () => {
    const { supervisor, stored, requests, count } = await signIn();
    // Both calls share one attempt, so the service receives one request.
    await Promise.all([supervisor.logout(), supervisor.logout()]);
    expect(count('/auth/logout')).toBe(1);
    expect(requests.at(-1)?.body).toEqual({ refresh_token: 'refresh-1' });
    expect(stored).toEqual({ refreshToken: null, profile: null });
    expect(supervisor.getSnapshot()).toMatchObject({ status: 'unauthenticated', user: null });
  });

  it('keeps the user signed in if the cloud service cannot end the session', async () => {
    const { supervisor, stored, answers } = await signIn();
    answers['/auth/logout'] = () => json({}, 503);
    await expect(supervisor.logout()).rejects.toThrow('Authentication logout returned HTTP 503.');
    // 507 has a message of its own, while other failures such as 503 are reported by their number.
    answers['/auth/logout'] = () => json({}, 507);
    await expect(supervisor.logout()).rejects.toThrow('The disk is full.');
    expect(supervisor.getSnapshot()).toMatchObject({ status: 'authenticated', user: USER });
    expect(stored.refreshToken).toBe('refresh-1');
    // Works only if the failed attempts have ended the logout state. Otherwise the supervisor
    // would stay blocked.
    answers['/auth/logout'] = () => json({});
    expect(await supervisor.logout()).toMatchObject({ status: 'unauthenticated' });
  });

  it('waits for a running refresh, and ends the session with the new refresh token', async () => {
    const { supervisor, answers, requests } = await signIn();
    // Does nothing until the refresh request arrives, which replaces it with the function that
    // answers the request.
    let answerRefresh = () => {};
    answers['/auth/refresh'] = () =>
      new Promise((resolve) => {
        answerRefresh = () =>
          resolve(json({ access_token: tokenOf('u1', 9000), refresh_token: 'refresh-2' }));
      });
    const refresh = supervisor.retryAuthentication();
    // Without this wait, `answerRefresh` could still be the empty function, and the refresh would
    // never be answered.
    await vi.waitFor(() => expect(requests.at(-1)?.endpoint).toBe('/auth/refresh'));
    const logout = supervisor.logout();
    answerRefresh();
    await Promise.all([refresh, logout]);
    // The renewal replaced `refresh-1` while the logout was waiting, so the logout must read the
    // stored token after that.
    expect(requests.at(-1)).toEqual({
      endpoint: '/auth/logout',
      body: { refresh_token: 'refresh-2' },
    });
    // The token that arrived during the logout must not be assigned.
    expect(supervisor.getAccessToken()).toBeNull();
  });

  it('discards the result of a sign-in that finishes later', async () => {
    const { supervisor, answers } = await signIn();
    let answerExchange = () => {};
    answers['/auth/session/exchange'] = () =>
      new Promise((resolve) => {
        answerExchange = () => resolve(json(sessionOf('u2')));
      });
    const late = supervisor.completeOAuthTicket(TICKET);
    // Finishes while the exchange is still open. This changes the session epoch, so the later
    // answer for `u2` is ignored without an error.
    await supervisor.logout();
    answerExchange();
    expect(await late).toMatchObject({ status: 'unauthenticated', user: null });
  });
});

it('the session ends if the cloud service rejects the request for the profile', async () => {
  const { supervisor, stored, answers, reasons } = createSupervisor();
  // There is a refresh token but no stored profile, so `bootstrap` has to wait for the profile
  // request. With a known user, the same 403 would not end the session.
  stored.refreshToken = 'refresh-1';
  answers['/auth/me'] = () => json({}, 403);
  expect(await supervisor.bootstrap()).toMatchObject({
    status: 'reauthentication_required',
    reauthenticationReason: 'Your session has expired. Please sign in again.',
  });
  expect(reasons.at(-1)).toBe('desktop-profile-rejected');
  expect(stored.refreshToken).toBeNull();
});

it('updateUser ignores the profile of another user', async () => {
  const { supervisor, stored } = await signIn();
  // Has a different `id` from the signed-in user, so neither the snapshot nor the stored profile
  // may change.
  supervisor.updateUser({ id: 'u2' });
  supervisor.updateUser({ ...USER, display_name: 'One' });
  expect(supervisor.getSnapshot().user).toEqual({ ...USER, display_name: 'One' });
  expect(stored.profile?.user.display_name).toBe('One');
});

it("the signed-in user's profile is updated from the cloud service after the application restarts", async () => {
  const named = (display_name: string) => () => json({ user: { ...USER, display_name } });
  const { supervisor, stored, answers } = await signIn();
  answers['/auth/me'] = named('Two');
  await supervisor.resume();
  // The default value is evaluated at each call, so every attempt of `waitFor` sees a new
  // snapshot.
  const isCalled = (name: string, { user } = supervisor.getSnapshot()) =>
    expect(user?.display_name).toBe(name);
  await vi.waitFor(() => isCalled('Two'));

  const restarted = createSupervisor();
  Object.assign(restarted.stored, stored);
  // The restored profile still says 'Two'. 'Three' can appear only if the renewal after the
  // restart also loads the profile.
  restarted.answers['/auth/me'] = named('Three');
  await restarted.supervisor.bootstrap();
  await vi.waitFor(() => isCalled('Three', restarted.supervisor.getSnapshot()));

  let answer = () => {};
  answers['/auth/me'] = () =>
    new Promise((resolve) => {
      answer = () => resolve(named('Late')());
    });
  // Returns while the profile request is still open, which lets the local update below overtake
  // it.
  await supervisor.resume();
  supervisor.updateUser({ ...USER, display_name: 'Mine' });
  answer();
  // Applies to the next request. The open one has already received its own promise.
  answers['/auth/me'] = () => json({}, 403);
  // Lets the pending promise callbacks run. The test expects that nothing changes, so there is no
  // condition to wait for.
  await new Promise((resolve) => setTimeout(resolve));
  await supervisor.resume();
  await new Promise((resolve) => setTimeout(resolve));
  // Neither the late answer nor the 403 may replace the local name.
  isCalled('Mine');
  expect(supervisor.getSnapshot().status).toBe('authenticated');
});

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { authSession } from './auth-session';
import { keepSessionAlive } from './keep-session-alive';
import { SIGNED_OUT, snapshotOf, stubBridge } from './session-fixture';
import { bootstrapAuthSession, recoverAuthSession, takeHashAccessToken } from './session-recovery';

const ADA = { id: 'ada', display_name: 'Ada' };

/** What the service answers at each path; a number is a refusal, nothing is a lost connection. */
let service: Record<string, object | number | undefined>;
const request = vi.fn(async (url: string, _request?: RequestInit) => {
  const answer = service[new URL(url).pathname];
  if (answer === undefined) throw new TypeError('Failed to fetch');
  if (typeof answer === 'number') return new Response('{}', { status: answer });
  return new Response(JSON.stringify(answer));
});

const reset = () => {
  authSession.applyDesktopSessionSnapshot(snapshotOf({ ...SIGNED_OUT, status: 'unknown' }));
};

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  service = {};
  request.mockClear();
  vi.stubGlobal('fetch', request);
  window.history.replaceState(null, '', '/');
  reset();
});

afterEach(() => {
  // Ends the waiting between refreshes too.
  authSession.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

describe('the start', () => {
  const renewed = { access_token: 'new', expires_in: 60 };

  it.each([
    ['signed in', { '/auth/refresh': renewed, '/auth/me': { user: ADA } }, 'authenticated'],
    ['refused by the profile', { '/auth/refresh': renewed, '/auth/me': 403 }, 'unauthenticated'],
    ['without the profile', { '/auth/refresh': renewed }, 'unknown'],
    ['without the service', {}, 'unknown'],
    ['signed out', { '/auth/refresh': 401 }, 'unauthenticated'],
  ])('in a browser: %s', async (_case, answers, status) => {
    service = answers;
    const user = await bootstrapAuthSession();
    expect(authSession.getState().status).toBe(status);
    expect(user).toEqual(status === 'authenticated' ? ADA : null);
  });

  it('with the token that the address brings, which then leaves the address', async () => {
    service = { '/auth/me': { user: ADA } };
    window.history.replaceState({ kept: 1 }, '', '/chat/c1?x=1#access_token=t&expires_in=60');
    expect(await bootstrapAuthSession()).toEqual(ADA);
    expect(new Headers(request.mock.calls[0]?.[1]?.headers).get('Authorization')).toBe('Bearer t');
    expect(window.location.href).toMatch(/\/chat\/c1\?x=1$/);
    expect(window.history.state).toEqual({ kept: 1 });
  });

  it('leaves an address with half a token alone', () => {
    window.history.replaceState(null, '', '/#access_token=t');
    expect(takeHashAccessToken()).toBeNull();
    expect(window.location.hash).toBe('#access_token=t');
  });

  it('in the application: as the main process says', async () => {
    const { answer } = stubBridge();
    expect(await bootstrapAuthSession()).toBeNull();
    expect(authSession.getState().status).toBe('unknown');
    answer(authChannels.bootstrapSession, () => snapshotOf());
    expect(await bootstrapAuthSession()).toEqual(ADA);
    expect(request).not.toHaveBeenCalled();
  });
});

describe('staying signed in', () => {
  it('tries ever more patiently while the service is away, and anew after it was there', async () => {
    vi.useFakeTimers();
    // A refusal to answer would end the session: here nobody answers at all.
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
    expect(attempts).toEqual([2, 6, 14, 30, 62, 122, 182]);
    stop();
    await vi.advanceTimersByTimeAsync(120_000);
    expect(attempts).toHaveLength(7);
  });

  it('tells the main process, once at a time, that somebody is back', async () => {
    const { answer, sent } = stubBridge();
    let resume = (_snapshot: ReturnType<typeof snapshotOf>) => {};
    const resumed = new Promise<ReturnType<typeof snapshotOf>>((resolve) => {
      resume = resolve;
    });
    answer(authChannels.resumeSession, () => resumed);
    const stop = keepSessionAlive();
    for (const name of ['focus', 'online', 'focus']) window.dispatchEvent(new Event(name));
    expect(sent).toHaveLength(1);
    resume(snapshotOf());
    await vi.waitFor(() => expect(authSession.getState().status).toBe('authenticated'));
    stop();
    window.dispatchEvent(new Event('focus'));
    expect(sent).toHaveLength(1);
  });

  it('looks for the user only where none is known', async () => {
    service = { '/auth/me': { user: ADA }, '/auth/refresh': { access_token: 't', expires_in: 60 } };
    await recoverAuthSession();
    expect(authSession.getState()).toMatchObject({ status: 'authenticated', user: ADA });
    request.mockClear();
    await recoverAuthSession();
    expect(request).not.toHaveBeenCalled();
  });
});

/*
 * Runs the preferences hook inside its providers against a stubbed cloud service and a fake clock.
 * Each test queues its answers before it opens the hook, since mounting already sends the first
 * request, and then moves time forward to reach deadlines and retries. Loads and saves take their
 * answers from the same queue, so the order of the requests decides which one gets which answer.
 * Unsaved preferences pass through `localStorage`, which is therefore cleared after each test.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import { AuthProvider } from '../../services/session/auth-provider';
import { authSession } from '../../services/session/auth-session';
import { createSessionSnapshot, SIGNED_OUT } from '../../services/session/session-fixture';
import { defaultUserPreferences } from './preferences-store';
import { readUnsavedPreferences, storePreferencesLocally } from './unsaved-defaults';
import { UserPreferencesScope, useUserPreferences } from './user-preferences';

const answerOf = (goal: string) => ({
  preferences: { ...defaultUserPreferences, goal },
  is_persisted: true,
});
const CHOSEN = { default_coding_agent: 'claude' } as const;
const never = () => new Promise(() => {});
/** The answers of the cloud service, in order. The last one is repeated for all further requests. */
let answers: (() => unknown)[];
let sent: SentRequest[];

beforeEach(() => {
  vi.useFakeTimers();
  const { bridge, ...service } = stubCloudService(({ path }) => {
    // Other requests get an empty answer and don't use up the queue.
    if (path !== '/auth/me/preferences') return {};
    return answers.length > 1 ? answers.shift()?.() : answers[0]?.();
  });
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  sent = service.sent;
});
afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const wrapper = ({ children }: { children: ReactNode }) => (
  <AuthProvider>
    <UserPreferencesScope>{children}</UserPreferencesScope>
  </AuthProvider>
);
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const open = async () => {
  const { result } = renderHook(useUserPreferences, { wrapper });
  // Doesn't move the clock, but lets the sign-in and the first request settle.
  await pass(0);
  return result;
};

/** Creates a response that arrives when the test calls `arrive`. */
function later(answer: unknown) {
  let arrive = () => {};
  // The promise runs its callback at once, so `arrive` already resolves it when `later` returns.
  const arrival = new Promise<unknown>((resolve) => {
    arrive = () => resolve(answer);
  });
  return { request: () => arrival, arrive: () => act(async () => arrive()) };
}

it('uses the default preferences until a slow cloud service has answered', async () => {
  answers = [never, never, () => answerOf('ship')];
  const held = await open();
  expect(held.current).toMatchObject({
    preferences: defaultUserPreferences,
    isUsingFallback: true,
    hasResolved: false,
    isLoading: true,
  });
  // Two attempts time out after 30 s each and are followed by delays of 1 s and 2 s, so the third
  // request is sent at 30 + 1 + 30 + 2 = 63 s.
  await pass(63_000);
  expect(held.current).toMatchObject({
    preferences: { goal: 'ship' },
    isUsingFallback: false,
    isPersisted: true,
    isLoading: false,
    error: null,
  });
});

it("explains why the default preferences are used, and replaces them once the account's preferences can be loaded", async () => {
  answers = [() => createServiceResponse({ detail: 'Out of order' }, 500)];
  const held = await open();
  // The error answers come at once, so the three attempts take just the delays of 1 s and 2 s.
  await pass(3000);
  expect(held.current).toMatchObject({
    hasResolved: true,
    isUsingFallback: true,
    isLoading: false,
    error:
      'Preferences could not be loaded. Using session-only defaults for this session. Out of order',
  });
  answers = [() => answerOf('ship')];
  // The clock doesn't advance after this event, so the test doesn't rely on the delay before the
  // next retry.
  await act(async () => void window.dispatchEvent(new Event('online')));
  await pass(0);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, error: null });
});

it.each([
  ['no answer', createServiceResponse({}, 503)],
  ['only a stored copy', createServiceResponse(answerOf('old'), 200, { 'X-Vostrel-Offline': '1' })],
])('loads the preferences later if the first request gets %s', async (_case, first) => {
  storePreferencesLocally(CHOSEN);
  answers = [() => first];
  const held = await open();
  await pass(20_000);
  // This answer serves both the retried load and the save of the stored preferences that follows
  // it, so nothing is left in storage.
  answers = [() => answerOf('ship')];
  await pass(10_000);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: false });
  expect(readUnsavedPreferences()).toBeNull();
});

it('keeps the current preferences if saving or refreshing them fails', async () => {
  answers = [() => answerOf('ship'), never];
  const held = await open();
  let failure = '';
  held.current.savePreferences({ goal: 'rest' }).catch(({ message }) => {
    failure = message;
  });
  await pass(30_000);
  expect(failure).toBe('Saving preferences timed out. Try again.');
  answers = [() => createServiceResponse({}, 500)];
  const refreshed = held.current.refreshPreferences({ background: true });
  // The three attempts fail within these 3 s, so the expectation must already be waiting for the
  // rejection when the clock advances.
  await Promise.all([expect(refreshed).rejects.toThrow(), pass(3000)]);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isUsingFallback: false });

  // A saved copy may only replace the defaults, and 'ship' is already loaded.
  answers = [() => createServiceResponse(answerOf('old'), 200, { 'X-Vostrel-Offline': '1' })];
  await act(() => held.current.refreshPreferences({ background: true }));
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: false });
});

it.each([true, false])(
  'ignores the response to a refresh if the preferences were saved in the meantime (background refresh: %s)',
  async (background) => {
    const old = later(answerOf('old'));
    answers = [() => answerOf('ship'), old.request, () => answerOf('new')];
    const held = await open();
    const refreshed = held.current.refreshPreferences({ background });
    // Sends the refresh first, so that it takes the second answer and the save takes the third.
    await pass(0);
    await act(() => held.current.savePreferences({ goal: 'new' }));
    await old.arrive();
    // The refresh still resolves with the old response, which just isn't put into the store. A
    // background refresh notices the save through the count of adoptions, a foreground one through
    // the count of saves.
    await refreshed;
    expect(held.current.preferences.goal).toBe('new');
  },
);

it('says that the preferences are a saved copy while the cloud service is unavailable', async () => {
  answers = [
    () => createServiceResponse(answerOf('ship'), 200, { 'X-Vostrel-Offline': '1' }),
    () => answerOf('ship'),
  ];
  const held = await open();
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: true });
  await act(() => held.current.refreshPreferences());
  expect(held.current.isSavedCopy).toBe(false);
});

it.each([
  ['accepts them', () => answerOf('saved'), 'saved', null],
  ['rejects them', () => createServiceResponse({}, 422), 'old', null],
  ['is unavailable', () => createServiceResponse({}, 503), 'old', CHOSEN],
])(
  'tries to save the defaults of an earlier window, and the cloud service %s',
  async (_case, answer, goal, left) => {
    storePreferencesLocally(CHOSEN);
    // The first answer goes to the load, the second to the save that follows. A 422 discards the
    // stored preferences, while a 503 keeps them for the next start.
    answers = [() => answerOf('old'), answer];
    const held = await open();
    await pass(0);
    expect(held.current.preferences.goal).toBe(goal);
    expect(readUnsavedPreferences()).toEqual(left);
  },
);

it("unsaved preferences from an earlier session don't overwrite preferences that the user has changed since then", async () => {
  storePreferencesLocally(CHOSEN);
  answers = [() => createServiceResponse({}, 503)];
  const held = await open();
  await pass(3000);
  answers = [() => answerOf('ship')];
  await act(() => held.current.savePreferences({ default_coding_agent: 'codex' }));
  // The retry that was waiting now loads 'ship'. Then the stored 'claude' is merged with the later
  // 'codex', so the last request carries 'codex'.
  await pass(5000);
  expect(readUnsavedPreferences()).toBeNull();
  expect(sent.at(-1)?.body).toEqual({ default_coding_agent: 'codex' });
});

it('ignores preferences that arrive after the account has signed out', async () => {
  const late = later(answerOf('of Ada'));
  answers = [late.request, never];
  const held = await open();
  // The account signs out while the first load is still waiting, so the answer that arrives next
  // belongs to an ended session.
  act(() => {
    authSession.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT));
  });
  await late.arrive();
  await pass(0);
  expect(held.current).toMatchObject({ preferences: defaultUserPreferences, hasResolved: false });
});

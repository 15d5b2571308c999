import { act, cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { reply, type SentRequest, stubService } from '../../services/cloud/service-fixture';
import { AuthProvider } from '../../services/session/auth-provider';
import { authSession } from '../../services/session/auth-session';
import { SIGNED_OUT, snapshotOf } from '../../services/session/session-fixture';
import { defaultUserPreferences } from './preferences-owner';
import { keepUnsavedDefaults, unsavedDefaults } from './unsaved-defaults';
import { UserPreferencesScope, useUserPreferences } from './user-preferences';

const answerOf = (goal: string) => ({
  preferences: { ...defaultUserPreferences, goal },
  is_persisted: true,
});
const CHOSEN = { default_coding_agent: 'claude' } as const;
const never = () => new Promise(() => {});
/** What the service does with each request, in their order; the last one holds for all further. */
let answers: (() => unknown)[];
let sent: SentRequest[];

beforeEach(() => {
  vi.useFakeTimers();
  const { bridge, ...service } = stubService(({ path }) => {
    if (path !== '/auth/me/preferences') return {};
    return answers.length > 1 ? answers.shift()?.() : answers[0]?.();
  });
  bridge.answer(authChannels.bootstrapSession, () => snapshotOf());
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
  await pass(0);
  return result;
};

/** An answer that comes when the test says so. */
function later(answer: unknown) {
  let arrive = () => {};
  const arrival = new Promise<unknown>((resolve) => {
    arrive = () => resolve(answer);
  });
  return { request: () => arrival, arrive: () => act(async () => arrive()) };
}

it('works with defaults until a slow service has answered', async () => {
  answers = [never, never, () => answerOf('ship')];
  const held = await open();
  expect(held.current).toMatchObject({
    preferences: defaultUserPreferences,
    isUsingFallback: true,
    hasResolved: false,
    isLoading: true,
  });
  await pass(63_000);
  expect(held.current).toMatchObject({
    preferences: { goal: 'ship' },
    isUsingFallback: false,
    isPersisted: true,
    isLoading: false,
    error: null,
  });
});

it('says why it goes on with defaults, and leaves them as soon as it can', async () => {
  answers = [() => reply({ detail: 'Out of order' }, 500)];
  const held = await open();
  await pass(3000);
  expect(held.current).toMatchObject({
    hasResolved: true,
    isUsingFallback: true,
    isLoading: false,
    error:
      'Preferences could not be loaded. Using session-only defaults for this session. Out of order',
  });
  answers = [() => answerOf('ship')];
  await act(async () => void window.dispatchEvent(new Event('online')));
  await pass(0);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, error: null });
});

it.each([
  ['without an answer', reply({}, 503)],
  ['with a saved copy', reply(answerOf('old'), 200, { 'X-Vostrel-Offline': '1' })],
])('a start %s is over once the service answers', async (_case, first) => {
  keepUnsavedDefaults(CHOSEN);
  answers = [() => first];
  const held = await open();
  await pass(20_000);
  answers = [() => answerOf('ship')];
  await pass(10_000);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: false });
  expect(unsavedDefaults()).toBeNull();
});

it('keeps what it has when a save or a load in the background fails', async () => {
  answers = [() => answerOf('ship'), never];
  const held = await open();
  let failure = '';
  held.current.savePreferences({ goal: 'rest' }).catch(({ message }) => {
    failure = message;
  });
  await pass(30_000);
  expect(failure).toBe('Saving preferences timed out. Try again.');
  answers = [() => reply({}, 500)];
  const refreshed = held.current.refreshPreferences({ background: true });
  await Promise.all([expect(refreshed).rejects.toThrow(), pass(3000)]);
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isUsingFallback: false });

  answers = [() => reply(answerOf('old'), 200, { 'X-Vostrel-Offline': '1' })];
  await act(() => held.current.refreshPreferences({ background: true }));
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: false });
});

it.each([true, false])(
  'lets no older answer undo a save, in the background: %s',
  async (background) => {
    const old = later(answerOf('old'));
    answers = [() => answerOf('ship'), old.request, () => answerOf('new')];
    const held = await open();
    const refreshed = held.current.refreshPreferences({ background });
    await pass(0);
    await act(() => held.current.savePreferences({ goal: 'new' }));
    await old.arrive();
    await refreshed;
    expect(held.current.preferences.goal).toBe('new');
  },
);

it('says that these are saved ones while the service is away', async () => {
  answers = [
    () => reply(answerOf('ship'), 200, { 'X-Vostrel-Offline': '1' }),
    () => answerOf('ship'),
  ];
  const held = await open();
  expect(held.current).toMatchObject({ preferences: { goal: 'ship' }, isSavedCopy: true });
  await act(() => held.current.refreshPreferences());
  expect(held.current.isSavedCopy).toBe(false);
});

it.each([
  ['takes them', () => answerOf('saved'), 'saved', null],
  ['refuses them', () => reply({}, 422), 'old', null],
  ['is away', () => reply({}, 503), 'old', CHOSEN],
])('saves what the former window could not; the service %s', async (_case, answer, goal, left) => {
  keepUnsavedDefaults(CHOSEN);
  answers = [() => answerOf('old'), answer];
  const held = await open();
  await pass(0);
  expect(held.current.preferences.goal).toBe(goal);
  expect(unsavedDefaults()).toEqual(left);
});

it('saves nothing of the former window over what was chosen since', async () => {
  keepUnsavedDefaults(CHOSEN);
  answers = [() => reply({}, 503)];
  const held = await open();
  await pass(3000);
  answers = [() => answerOf('ship')];
  await act(() => held.current.savePreferences({ default_coding_agent: 'codex' }));
  await pass(5000);
  expect(unsavedDefaults()).toBeNull();
  expect(sent.at(-1)?.body).toEqual({ default_coding_agent: 'codex' });
});

it('tells nobody else what comes after the sign-out', async () => {
  const late = later(answerOf('of Ada'));
  answers = [late.request, never];
  const held = await open();
  act(() => {
    authSession.applyDesktopSessionSnapshot(snapshotOf(SIGNED_OUT));
  });
  await late.arrive();
  await pass(0);
  expect(held.current).toMatchObject({ preferences: defaultUserPreferences, hasResolved: false });
});

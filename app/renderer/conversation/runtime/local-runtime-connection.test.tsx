/*
 * Runs useLocalRuntimeConnection against a stubbed main process and fake timers, and checks the
 * status, messages and retry button that a chat would show. A test changes `backend` to decide
 * what the next status request returns, emits bridge events to report news, and moves the clock
 * with `pass`. The connection module remembers its last status and the start of an outage between
 * chats, so several tests close one chat and open another to check what is carried over.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { authChannels } from '../../../shared/channels/auth';
import {
  type BackendStatus,
  backendChannels,
  sidecarChannels,
} from '../../../shared/channels/backend';
import { AuthProvider } from '../../services/session/auth-provider';
import { authSession } from '../../services/session/auth-session';
import {
  createSessionSnapshot,
  stubMainProcessBridge,
} from '../../services/session/session-fixture';
import { useLocalRuntimeConnection } from './use-local-runtime-connection';

const GONE: BackendStatus = {
  ...READY_BACKEND,
  runtimeConnected: false,
  runtimePromptSubmissionAvailable: false,
  runtimePhase: 'unavailable',
  runtimeRetryable: true,
  missingLink: { name: 'runtime', hasFailed: true, reason: null },
};

let bridge: ReturnType<typeof stubMainProcessBridge>;
/**
 * Read anew at each status request. A promise lets a test answer late, or not at all.
 */
let backend: BackendStatus | Promise<BackendStatus>;

/** Each test uses a new session, because the last status of a session is remembered. */
let sessions = 0;
const newSession = () => `session-${++sessions}`;

const openChat = (sessionId: string | null) =>
  renderHook(({ id }) => useLocalRuntimeConnection(id), {
    initialProps: { id: sessionId },
    wrapper: AuthProvider,
  });
/**
 * Also lets pending promises settle, so `pass(0)` is enough for the first status response to
 * arrive.
 */
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

beforeEach(() => {
  vi.useFakeTimers();
  bridge = stubMainProcessBridge();
  backend = READY_BACKEND;
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  bridge.answer(authChannels.resumeSession, () => createSessionSnapshot());
  bridge.answer(backendChannels.getStatus, () => backend);
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot());
});
afterEach(() => {
  // Unmounts the hooks while the fake timers are still installed, so that their intervals are
  // cleared on the clock that created them.
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('reports when the agent runtime stops and returns, but shows no message about a short interruption', async () => {
  const { result } = openChat(newSession());
  expect(result.current.status).toBe('starting');
  await pass(0);
  expect(result.current.status).toBe('connected');

  // Simulates a status request that is answered only after the connection was lost. The outdated response must be
  // ignored.
  let answer = (_: BackendStatus) => {};
  backend = new Promise((resolve) => {
    answer = resolve;
  });
  // Starts the request that stays pending. The disconnect event after it raises the report count,
  // so the READY_BACKEND answer no longer matches and must not bring back the connected status.
  await act(async () => bridge.emit(backendChannels.onReady));
  await act(async () => bridge.emit(backendChannels.onDisconnect));
  await act(async () => answer(READY_BACKEND));
  expect(result.current).toMatchObject({ status: 'reconnecting', isAvailable: false });

  backend = { ...GONE, runtimePhase: 'starting' };
  await act(async () => bridge.emit(backendChannels.onReconnecting, { attempt: 1 }));
  expect(result.current).toMatchObject({ status: 'reconnecting', composerMessage: null });
  await pass(500);
  expect(result.current.composerMessage).toMatch(/^Connection interrupted/);
  // This event carries the status itself, so the chat is connected again without a new request,
  // and the wait returns to zero.
  await act(async () => bridge.emit(backendChannels.onRuntimeAvailability, READY_BACKEND));
  expect(result.current).toMatchObject({ status: 'connected', composerMessage: null });
});

it('offers to restart the agent runtime in every chat if it has been disconnected for three seconds', async () => {
  const { result, rerender, unmount } = openChat(newSession());
  await pass(0);
  backend = GONE;
  await act(async () => bridge.emit(backendChannels.onDisconnect));
  // Switches the session in the middle of the wait. The start of the outage is stored for the
  // bridge, not the session, so 2000 ms before the check and 1000 ms after it add up to the three
  // seconds.
  rerender({ id: null });
  await pass(2000);
  expect(result.current.canRetry).toBe(false);
  await pass(1000);
  expect(result.current).toMatchObject({ canRetry: true, retryLabel: 'Try again' });
  unmount();

  const other = openChat(null).result;
  await pass(0);
  expect(other.current.canRetry).toBe(true);
  // After a refused recovery, the status is read again and is still GONE, so the button has to
  // come back.
  bridge.answer(sidecarChannels.recoverRuntime, () => ({ success: false, error: 'No' }));
  await act(async () => other.current.retry());
  expect(other.current).toMatchObject({ canRetry: true, isRetrying: false });
  bridge.answer(sidecarChannels.recoverRuntime, () => {
    backend = READY_BACKEND;
    return { success: true as const };
  });
  await act(async () => other.current.retry());
  expect(other.current.status).toBe('connected');
});

it('lets the user try again if the agent runtime does not respond to a restart', async () => {
  backend = GONE;
  const { result } = openChat(newSession());
  await pass(3000);
  bridge.answer(sidecarChannels.recoverRuntime, () => {
    // The recovery itself succeeds, but the status request that follows never settles. The retry
    // ends only because its deadline of 5000 ms passes.
    backend = new Promise(() => {});
    return { success: true as const };
  });
  await act(async () => result.current.retry());
  expect(result.current.isRetrying).toBe(true);
  await pass(5000);
  expect(result.current).toMatchObject({ canRetry: true, isRetrying: false });
});

it('the delay before the chat offers to restart the agent runtime begins again if no chat has been open for a minute', async () => {
  backend = GONE;
  const before = openChat(newSession());
  await pass(3000);
  expect(before.result.current.canRetry).toBe(true);
  before.unmount();
  // No status is received while no chat is open. After 60,000 ms the last one is older than the
  // 5000 ms limit, so the next chat forgets when the outage began and counts three seconds from
  // zero.
  await pass(60_000);
  const { result } = openChat(newSession());
  await pass(0);
  expect(result.current.canRetry).toBe(false);
  await pass(3000);
  expect(result.current.canRetry).toBe(true);
});

it('shows the last status of the agent runtime in the next chat if it is at most five seconds old', async () => {
  const session = newSession();
  const first = openChat(session);
  await pass(0);
  first.unmount();
  // Closing the last chat must remove the bridge listeners.
  expect(bridge.listenerCount(backendChannels.onReady)).toBe(0);
  await pass(3000);
  // The second chat gets no answer, so its connected status can come only from the remembered one,
  // which is 3000 ms old. It also can't renew that status, which is therefore 6000 ms old when the
  // third chat opens and is no longer used.
  backend = new Promise(() => {});
  const second = openChat(session);
  expect(second.result.current.status).toBe('connected');
  second.unmount();
  await pass(3000);
  expect(openChat(session).result.current.status).toBe('starting');
});

it('the agent runtime is shown as offline while the computer has no network connection, and is checked again afterwards', async () => {
  const { result } = openChat(newSession());
  await pass(0);
  const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  await act(async () => window.dispatchEvent(new Event('offline')));
  expect(result.current).toMatchObject({ status: 'offline', isAvailable: false });
  // Changed while offline, so that the expected status below proves that the online event requests
  // a new one.
  backend = GONE;
  isOnline.mockRestore();
  await act(async () => window.dispatchEvent(new Event('online')));
  expect(result.current.status).toBe('reconnecting');
});

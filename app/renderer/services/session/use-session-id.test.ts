/*
 * Drives the shared session ID store through a stubbed bridge and checks what two components read
 * from it. Requests stay open until the test answers them, so it can deliver an answer before or
 * after a bridge event. The steps share one store, so each index into `answers` depends on the
 * fetches started before it.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels } from '../../../shared/channels/backend';
import { sessionChannels } from '../../../shared/channels/session';
import { stubMainProcessBridge } from './session-fixture';
import { useSessionId } from './use-session-id';

afterEach(() => vi.unstubAllGlobals());

it('useSessionId sends one request for all components, and returns null after the runtime disconnects', async () => {
  const bridge = stubMainProcessBridge();
  const answers: ((sessionId: string) => void)[] = [];
  bridge.answer(
    sessionChannels.getId,
    () =>
      new Promise((resolve) => {
        answers.push((sessionId) => resolve({ success: true, sessionId }));
      }),
  );
  const one = renderHook(useSessionId);
  const other = renderHook(useSessionId);
  expect(answers).toHaveLength(1);
  answers[0]?.('first');
  await waitFor(() =>
    expect([one, other].map(({ result }) => result.current)).toEqual(['first', 'first']),
  );

  // Leaves the second request open. The disconnect then raises the store's generation, so the late
  // answer no longer matches and is dropped.
  await act(async () => bridge.emit(backendChannels.onReady));
  await act(async () => bridge.emit(backendChannels.onDisconnect));
  expect(one.result.current).toBeNull();
  await act(async () => answers[1]?.('too late'));
  expect(one.result.current).toBeNull();
  await act(async () => bridge.emit(backendChannels.onReconnected));
  await act(async () => answers[2]?.('second'));
  expect(other.result.current).toBe('second');

  // Reconnecting clears 'second' first, because the availability event starts a fetch only while
  // the ID is null.
  await act(async () => bridge.emit(backendChannels.onReconnecting, { attempt: 1 }));
  await act(async () => bridge.emit(backendChannels.onRuntimeAvailability, READY_BACKEND));
  await act(async () => answers[3]?.('third'));
  expect(one.result.current).toBe('third');

  one.unmount();
  other.unmount();
  expect(bridge.listenerCount(backendChannels.onReady)).toBe(0);
});

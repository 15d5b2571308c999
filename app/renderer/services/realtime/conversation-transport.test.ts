/*
 * Tests the transport and its pool together, with a fake bridge to the main process and a `fetch`
 * that never settles. Each test gets a new pool, but all of them share the bridge and the page's
 * one realtime connection.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type FakeBridge, READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels, sidecarChannels } from '../../../shared/channels/backend';
import { stubMainProcessBridge } from '../session/session-fixture';
import { ConversationTransportPool } from './conversation-transport-pool';

/**
 * Created once, because the connection adds its listener for runtime events only when it is
 * constructed. Events of a second fake wouldn't reach it.
 */
const fake: FakeBridge = stubMainProcessBridge();
const { bridge } = fake;
let pool: ConversationTransportPool;

beforeEach(() => {
  vi.stubGlobal('DesktopBridge', bridge);
  // There is no cloud service in these tests: subscriptions are requested, but never confirmed.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  fake.answer(backendChannels.getStatus, () => READY_BACKEND);
  pool = new ConversationTransportPool();
});

afterEach(() => {
  // Runs before the real timers return, so that confirmation timers made with the fake clock are
  // also cleared with it.
  pool.reset();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('ConversationRealtimeTransport emits an error if a turn can’t be stopped', async () => {
  fake.answer(sidecarChannels.cancelConversation, () => ({ success: false, error: '' }));
  const transport = pool.get('c');
  const onError = vi.fn();
  transport.on('error', onError);
  // Not awaited, since it would last until the timeout. The chat is already followed when the call
  // returns, which is all that `cancelGeneration` needs.
  void transport.connect('c');
  await expect(transport.cancelGeneration('m')).rejects.toThrow('Failed to cancel conversation');
  expect(onError).toHaveBeenCalledOnce();
});

it('ConversationRealtimeTransport ignores events of the agent runtime that belong to other chats', () => {
  const transport = pool.get('c');
  const onDelta = vi.fn();
  transport.on('answerDelta', onDelta);
  void transport.connect('c');
  const delta = { type: 'answer.delta', message_id: 'a', content: 'Hel' };
  // No chat is registered as 'other', and an ID of 3 isn't a string, so the connection drops the
  // first two events. The last one reaches the transport, which ignores its type.
  fake.emit(sidecarChannels.onEvent, { ...delta, conversation_id: 'other' });
  fake.emit(sidecarChannels.onEvent, { ...delta, conversation_id: 3 });
  fake.emit(sidecarChannels.onEvent, { ...delta, conversation_id: 'c' });
  fake.emit(sidecarChannels.onEvent, { conversation_id: 'c', type: 'sidecar.permission_request' });
  expect(onDelta.mock.calls).toEqual([[{ conversationId: 'c', messageId: 'a', content: 'Hel' }]]);
});

it('connecting to a chat takes at most 5 seconds, even if the service doesn’t respond', async () => {
  vi.useFakeTimers();
  const transport = pool.get('c');
  const first = transport.connect('c');
  expect(transport.connect('c')).toBe(first);
  const second = transport.connect('d');
  // Connecting to 'd' has settled this promise. Otherwise the test would hang here, as the fake
  // clock stands still.
  await first;
  const settled = vi.fn();
  void second.then(settled);
  await vi.advanceTimersByTimeAsync(4999);
  expect(settled).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(settled).toHaveBeenCalled();
});

describe('ConversationTransportPool', () => {
  it('keeps a chat’s transport open while React mounts its component again', async () => {
    vi.useFakeTimers();
    const transport = pool.get('c');
    pool.retain('c', transport);
    pool.release('c', transport);
    pool.retain('c', transport);
    await vi.runOnlyPendingTimersAsync();
    expect(pool.get('c')).toBe(transport);
    // One `retain` is followed by two releases. The count stops at 0, and the close that is
    // already scheduled isn't scheduled again.
    pool.release('c', transport);
    pool.release('c', transport);
    await vi.advanceTimersByTimeAsync(0);
    expect(pool.get('c')).not.toBe(transport);
  });

  it('keeps a chat’s current connection open when a connection from before the last reset() is released', async () => {
    vi.useFakeTimers();
    const older = pool.get('c');
    pool.reset();
    const transport = pool.get('c');
    pool.retain('c', transport);
    // The pool now holds another transport under 'c', so this call changes nothing. If it counted,
    // the count would fall from 1 to 0 and the current transport would be closed.
    pool.release('c', older);
    await vi.advanceTimersByTimeAsync(0);
    expect(pool.get('c')).toBe(transport);
  });
});

import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels, sidecarChannels } from '../../../shared/channels/backend';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';
import { stubBridge } from '../../services/session/session-fixture';
import { command, projection } from '../actor/actor-records-fixture';
import { useChatWebSocket } from './use-chat-web-socket';

/** One page has one connection: all tests share the bridge that it was made with. */
const fake = stubBridge();
let told: unknown[];
let frames: (() => void)[];

function renderPage(initialProps: { conversationId: string | null }) {
  const note = (name: string) => (detail: unknown) => told.push([name, detail]);
  return renderHook(
    ({ conversationId }: { conversationId: string | null }) =>
      useChatWebSocket({
        conversationId,
        sessionId: null,
        sessionKey: 'new-chat',
        handlers: {
          onAnswerReset: note('reset'),
          onActorProjection: ({ control }) => told.push(['projection', control.revision]),
          onActorProjectionSignal: ({ reason }) => told.push(['signal', reason]),
          onConversationUpdated: note('updated'),
          onDocumentEvent: note('document'),
          onContextUsage: note('usage'),
          onError: note('error'),
        },
      }),
    { initialProps },
  );
}

const emit = (...event: Parameters<ReturnType<typeof pool.get>['emit']>) =>
  act(() => {
    pool.get('c1').emit(...event);
  });
const push = (revision: number) =>
  emit('actorProjection', { conversationId: 'c1', projection: projection(revision, []) });
const drawFrame = () =>
  act(() => {
    vi.advanceTimersByTime(50);
    for (const run of frames.splice(0)) run();
  });
const heard = () => {
  drawFrame();
  return told.splice(0);
};

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.stubGlobal('DesktopBridge', fake.bridge);
  // There is no service: a channel is asked for and never confirmed.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockReturnValue();
  told = [];
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
});
afterEach(() => {
  cleanup();
  pool.reset();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('hears a conversation that was just made once, before and after the page shows it', () => {
  const page = renderPage({ conversationId: null });
  act(() => page.result.current.activateConversation('c1'));
  push(1);
  expect(heard()).toEqual([['projection', 1]]);
  page.rerender({ conversationId: 'c1' });
  push(2);
  expect(heard()).toEqual([['projection', 2]]);
  act(() => page.result.current.activateConversation('c1'));
  push(3);
  expect(heard()).toEqual([['projection', 3]]);
});

it('tells together what comes within one frame, but not after the connection was lost', () => {
  renderPage({ conversationId: 'c1' });
  emit('connect');
  heard();
  push(1);
  push(2);
  expect([[...told], heard()]).toEqual([
    [],
    [
      ['projection', 1],
      ['projection', 2],
    ],
  ]);
  push(3);
  emit('disconnect');
  expect(told).toEqual([
    ['projection', 3],
    ['reset', 'c1'],
  ]);
});

it('says how the connection stands, and once for each that there is something to catch up with', () => {
  const { result } = renderPage({ conversationId: 'c1' });
  expect(result.current).toMatchObject({
    connectionStatus: 'disconnected',
    hasConnectedOnce: false,
  });
  emit('connect');
  emit('connect');
  expect([result.current.connectionStatus, heard()]).toEqual([
    'connected',
    [['signal', 'subscription_started']],
  ]);
  emit('reconnecting', { attempt: 1 });
  expect(result.current.connectionStatus).toBe('reconnecting');
  emit('reconnectFailed');
  expect(result.current).toMatchObject({
    connectionStatus: 'disconnected',
    hasConnectedOnce: true,
  });
  expect(heard()).toEqual([
    ['reset', 'c1'],
    ['reset', 'c1'],
  ]);
  emit('connect');
  emit('actorProjectionSignal', { conversationId: 'c1', reason: 'stream_recovered' });
  expect(heard()).toEqual([
    ['signal', 'subscription_started'],
    ['reset', 'c1'],
    ['signal', 'stream_recovered'],
  ]);
});

it('goes on with a new connection when all were given up', () => {
  renderPage({ conversationId: 'c1' });
  const before = pool.get('c1');
  act(() => pool.reset());
  expect(pool.get('c1')).not.toBe(before);
  push(1);
  expect(heard()).toEqual([['projection', 1]]);
});

it('sends a prompt before its channel is there, and keeps no channel for a chat that was left', async () => {
  vi.useFakeTimers();
  fake.answer(backendChannels.getStatus, () => READY_BACKEND);
  fake.answer(sidecarChannels.submitPrompt, () => ({
    success: true as const,
    status: 'accepted',
  }));
  const page = renderPage({ conversationId: 'c1' });
  const transport = pool.get('c1');
  const sending = page.result.current.sendMessage(command('m1'));
  page.rerender({ conversationId: 'c2' });
  await expect(sending).resolves.toMatchObject({ status: 'accepted' });
  await vi.advanceTimersByTimeAsync(1);
  expect(pool.get('c1')).not.toBe(transport);
});

it('tells the main process whose tool calls they are', () => {
  const register = vi.fn(() => ({ success: true as const }));
  fake.answer(backendChannels.registerToolCallOwner, register);
  renderPage({ conversationId: 'c1' });
  const block = { messageId: 'm', op: 'add', blockId: 'b', block: null, group: null };
  emit('timelineBlock', { ...block, toolCall: { tool_call_id: 'call-1' } });
  emit('timelineBlock', { ...block, toolCall: null });
  expect(register.mock.calls).toEqual([['call-1', 'c1']]);
});

/*
 * Runs `useChatWebSocket` against the real transport pool, with a fake bridge in place of the main
 * process. Tests emit events on the pooled transport of conversation c1, and the page's handlers
 * append what they receive to `reported`. Projections are delivered only when a frame is drawn, so
 * tests either draw one through `readReported` or check that a lost connection delivers them
 * early. Each test starts with empty lists and ends by unmounting the page and resetting the pool,
 * because the pool is shared by all tests.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels, sidecarChannels } from '../../../shared/channels/backend';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { command, projection } from '../actor/actor-records-fixture';
import { useChatWebSocket } from './use-chat-web-socket';

/** The connection to the main process. All tests share it, because the page connects only once. */
const fake = stubMainProcessBridge();
/**
 * `readReported` empties this list, so each expectation covers only what was reported since the
 * last reading.
 */
let reported: unknown[];
/**
 * Holds the callbacks passed to the stubbed `requestAnimationFrame`. None of them runs until
 * `drawFrame` is called.
 */
let frames: (() => void)[];

function renderPage(initialProps: { conversationId: string | null }) {
  const note = (name: string) => (detail: unknown) => reported.push([name, detail]);
  return renderHook(
    ({ conversationId }: { conversationId: string | null }) =>
      useChatWebSocket({
        conversationId,
        sessionId: null,
        sessionKey: 'new-chat',
        handlers: {
          onAnswerReset: note('reset'),
          onActorProjection: ({ control }) => reported.push(['projection', control.revision]),
          onActorProjectionSignal: ({ reason }) => reported.push(['signal', reason]),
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
    // Looks up the transport for each event instead of keeping it. After a reset of the pool,
    // events therefore go to the new transport.
    pool.get('c1').emit(...event);
  });
const push = (revision: number) =>
  emit('actorProjection', { conversationId: 'c1', projection: projection(revision, []) });
const drawFrame = () =>
  act(() => {
    // Timers run first, so that a frame they request is drawn in the same call. A frame requested
    // by one of the callbacks below stays in the list for the next call, because `splice` has
    // already taken the current ones out.
    vi.advanceTimersByTime(50);
    for (const run of frames.splice(0)) run();
  });
const readReported = () => {
  drawFrame();
  return reported.splice(0);
};

beforeEach(() => {
  // Fakes only these three. Animation frames are stubbed separately below, so that a test decides
  // when one is drawn.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.stubGlobal('DesktopBridge', fake.bridge);
  // Simulates a missing service: requests for a channel never get a response.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  for (const level of ['info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockReturnValue();
  reported = [];
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
});
afterEach(() => {
  // Unmounts the page before the pool is reset. A page that is still mounted would be attached to
  // a new transport by the reset.
  cleanup();
  pool.reset();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('reports each event of a new conversation only once, even if the page does not show the conversation yet', () => {
  const page = renderPage({ conversationId: null });
  // The page is still attached under its session key here, so only this early subscription can
  // report revision 1.
  act(() => page.result.current.activateConversation('c1'));
  push(1);
  expect(readReported()).toEqual([['projection', 1]]);
  // The page now attaches to the transport that was activated before. If the early subscription
  // weren't ended, revision 2 would be reported twice.
  page.rerender({ conversationId: 'c1' });
  push(2);
  expect(readReported()).toEqual([['projection', 2]]);
  // Activating the conversation that the page already shows must not add a second subscription.
  act(() => page.result.current.activateConversation('c1'));
  push(3);
  expect(readReported()).toEqual([['projection', 3]]);
});

it('useChatWebSocket reports all received updates of a chat before it reports a lost connection', () => {
  renderPage({ conversationId: 'c1' });
  emit('connect');
  readReported();
  push(1);
  push(2);
  // The copy is made before `readReported` draws the frame, as array elements are evaluated from
  // left to right. It is empty, which shows that both projections were waiting.
  expect([[...reported], readReported()]).toEqual([
    [],
    [
      ['projection', 1],
      ['projection', 2],
    ],
  ]);
  push(3);
  // No frame is drawn after the third push, so the disconnect itself must deliver the waiting
  // projection, and do so before the reset.
  emit('disconnect');
  expect(reported).toEqual([
    ['projection', 3],
    ['reset', 'c1'],
  ]);
});

it('reports the connection status, and asks for missed changes once after each connection', () => {
  const { result } = renderPage({ conversationId: 'c1' });
  expect(result.current).toMatchObject({
    connectionStatus: 'disconnected',
    hasConnectedOnce: false,
  });
  emit('connect');
  emit('connect');
  expect([result.current.connectionStatus, readReported()]).toEqual([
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
  // Two events have arrived since the last reading, the reconnection attempt and its failure, and
  // each has reset the answer.
  expect(readReported()).toEqual([
    ['reset', 'c1'],
    ['reset', 'c1'],
  ]);
  emit('connect');
  emit('actorProjectionSignal', { conversationId: 'c1', reason: 'stream_recovered' });
  expect(readReported()).toEqual([
    ['signal', 'subscription_started'],
    ['reset', 'c1'],
    ['signal', 'stream_recovered'],
  ]);
});

it('receives updates of the chat through a new connection after all connections were reset', () => {
  renderPage({ conversationId: 'c1' });
  const before = pool.get('c1');
  act(() => pool.reset());
  expect(pool.get('c1')).not.toBe(before);
  push(1);
  expect(readReported()).toEqual([['projection', 1]]);
});

it('still sends a prompt if the user leaves the chat before its connection is open', async () => {
  vi.useFakeTimers();
  fake.answer(backendChannels.getStatus, () => READY_BACKEND);
  fake.answer(sidecarChannels.submitPrompt, () => ({
    success: true as const,
    status: 'accepted',
  }));
  const page = renderPage({ conversationId: 'c1' });
  const transport = pool.get('c1');
  const sending = page.result.current.sendMessage(command('m1'));
  // The page lets go of c1 while the prompt is still being sent, so only the sender's own hold
  // keeps the transport in the pool.
  page.rerender({ conversationId: 'c2' });
  await expect(sending).resolves.toMatchObject({ status: 'accepted' });
  await vi.advanceTimersByTimeAsync(1);
  // A different object shows that the old transport was dropped after the sending ended, instead
  // of staying in the pool.
  expect(pool.get('c1')).not.toBe(transport);
});

it('tells the main process which conversation a tool call belongs to', () => {
  const register = vi.fn(() => ({ success: true as const }));
  fake.answer(backendChannels.registerToolCallOwner, register);
  renderPage({ conversationId: 'c1' });
  const block = { messageId: 'm', op: 'add', blockId: 'b', block: null, group: null };
  emit('timelineBlock', { ...block, toolCall: { tool_call_id: 'call-1' } });
  // A block without a tool call must not be registered, so the list below has a single entry.
  emit('timelineBlock', { ...block, toolCall: null });
  expect(register.mock.calls).toEqual([['call-1', 'c1']]);
});

/*
 * Runs the hook against a real conversation thread and a fake `sendMessage` that records each
 * command. The tests play the server: they apply projections to the thread, its state changes, the
 * component renders again, and the hook's effects then send, restore or withdraw an error.
 * Deleting and recalling go through `cloudApi` instead, so those tests stub the cloud service
 * before they open the queue.
 */
import { act, renderHook } from '@testing-library/react';
import { useMemo, useSyncExternalStore } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { ActorCommand, ActorCommandRecord } from '../../services/cloud/actors/actor-records';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { projection, record } from '../actor/actor-records-fixture';
import type { ConversationThreadStore, QueuedMessageView } from '../thread/chat-thread';
import { createConversationThread } from '../thread/conversation-thread';
import { useQueuedMessageActions } from './use-queued-message-actions';

afterEach(() => vi.unstubAllGlobals());

/**
 * Holds what the handlers read. The status lets a delete go ahead, and the two empty lists let
 * `handleQueuedSteer` get past its early returns.
 */
const queued = (inputId: string) =>
  ({
    inputId,
    conversationId: 'c1',
    status: 'queued',
    attachmentFilenames: [],
    submittedContextPills: [],
  }) as unknown as QueuedMessageView;

/**
 * A snapshot in which `a` runs while `b` and `c` wait. `outcome` replaces the record of `b` alone;
 * the control still lists both as pending.
 */
const waiting = (revision: number, active = 'a', outcome?: ActorCommandRecord) =>
  projection(
    revision,
    [
      record('a', { state: 'processing' }),
      outcome ?? record('b', { actor_sequence: 2 }),
      record('c', { actor_sequence: 3 }),
    ],
    { control: { phase: 'running', active_command_id: active, pending_command_ids: ['b', 'c'] } },
  );

function openQueue(promotion_applied = true, failure?: Error) {
  const sent: ActorCommand[] = [];
  const errors: (string | null)[] = [];
  const thread = createConversationThread('c1', waiting(1), [], () => {});
  // `isReady` is a prop, so that a test can change it with `rerender` while the thread and its
  // marks stay as they are.
  const { result, rerender } = renderHook(
    ({ isReady }) => {
      const state = useSyncExternalStore(thread.subscribe, thread.readState);
      // The hook's effects depend on this object's identity. It has to change with the state, or
      // they would miss a projection, and stay the same otherwise, or they would run on every
      // render.
      const threadStore = useMemo(
        () => ({ ...thread, state }) as unknown as ConversationThreadStore,
        [state],
      );
      const actions = useQueuedMessageActions({
        accountId: 'ada',
        thread: threadStore,
        isActiveTurnReadyToSteer: isReady,
        modelSelection: () => ({ provider: 'openai', model_id: 'some-model' }),
        async sendMessage(command) {
          // Records the command before it may throw, so `sent` counts failed attempts too.
          sent.push(command);
          if (failure) throw failure;
          return { promotion_applied } as never;
        },
        // `errors` stands for what the user sees: an error is added when shown and taken out when
        // withdrawn, so an empty list means that none is visible.
        showError: (message) => errors.push(message),
        withdrawError: (message) => errors.splice(errors.indexOf(message), 1),
      });
      return { threadStore, ...actions };
    },
    { initialProps: { isReady: true } },
  );
  const entry = (id: string) => result.current.threadStore.readState().commandsById.get(id);
  return { result, rerender, sent, errors, entry };
}

it('sends queued prompts to the running turn one after the other', async () => {
  const { result, sent } = openQueue();
  await act(async () => {
    result.current.handleQueuedSteer(queued('b'));
    result.current.handleQueuedSteer(queued('c'));
  });
  // The array must match in length as well, so this also proves that `c` was held back while `b`
  // was on its way.
  expect(sent).toMatchObject([
    {
      content: 'Prompt b',
      kind: 'promote_interrupt',
      expected_active_command_id: 'a',
      target_command_id: 'b',
    },
  ]);
  // The server has now reserved the interrupt for `b`. That ends the wait for `b`, and the same
  // effect goes on to `c` without another click.
  const taken = record('b', { actor_sequence: 2, interrupt_reserved: true });
  await act(async () => result.current.threadStore.applyProjection(waiting(2, 'a', taken)));
  expect(sent.map(({ content }) => content)).toEqual(['Prompt b', 'Prompt c']);
});

it("a queued prompt stays in the queue if the prompt can't be added to the running turn", async () => {
  const late = openQueue();
  // While the turn isn't ready, the marked prompt just waits. The projection below then makes
  // `other` the active command instead of `a`, which sends `b` back to the queue unsent.
  late.rerender({ isReady: false });
  await act(async () => late.result.current.handleQueuedSteer(queued('b')));
  await act(async () => late.result.current.threadStore.applyProjection(waiting(2, 'other')));
  expect(late.sent).toEqual([]);
  expect(late.entry('b')?.queueMutation).toBeNull();

  // Here the request itself succeeds, but the answer says that the promotion wasn't applied.
  const refused = openQueue(false);
  await act(async () => refused.result.current.handleQueuedSteer(queued('b')));
  expect(refused.entry('b')?.queueMutation).toBeNull();
});

it('shows why a prompt could not be sent to the running turn, but only until the prompt runs', async () => {
  const { result, errors } = openQueue(true, new TypeError('Failed to fetch'));
  await act(async () => result.current.handleQueuedSteer(queued('b')));
  expect(errors).toHaveLength(1);
  const apply = (next: ReturnType<typeof waiting>) =>
    act(async () => result.current.threadStore.applyProjection(next));
  // `b` is still pending in revision 2, so its error has to stay. Revision 3 has `b` processing,
  // which withdraws it.
  await apply(waiting(2));
  expect(errors).toHaveLength(1);
  await apply(waiting(3, 'b', record('b', { actor_sequence: 2, state: 'processing' })));
  expect(errors).toEqual([]);
});

// Each row gives the state of `b` that the server reports after the cancel request (null for no
// record), the value returned to the caller, and the error shown, if any.
it.each<[string, ActorCommandRecord['state'] | null, string, string | undefined]>([
  ['canceled', 'canceled', 'canceled', undefined],
  [
    'already running',
    'processing',
    'not_canceled',
    'The queued message started running before it could be recalled.',
  ],
  [
    'still queued',
    'pending',
    'inconclusive',
    'Cancellation is still pending. Press Up again to retry recall.',
  ],
  [
    'unknown to the actor',
    null,
    'inconclusive',
    'Cancellation is still pending. Press Up again to retry recall.',
  ],
])('reports the result of recalling a prompt that is %s', async (_, state, answer, says) => {
  // The cancel request succeeds in every row, so the result depends only on the record that is
  // looked up afterwards.
  stubCloudService(({ path }) => {
    if (path.endsWith('/revision')) return { revision: 1 };
    return projection(1, state ? [record('b', { state })] : []);
  });
  const { result, errors, entry } = openQueue();
  expect(await act(() => result.current.cancelQueuedForRecall(queued('b')))).toBe(answer);
  expect(errors[0]).toBe(says);
  // A canceled prompt keeps its `deleting` mark, so it doesn't show up in the queue again. Each of
  // the other results clears the mark.
  expect(entry('b')?.queueMutation).toBe(says ? null : 'deleting');
});

it('shows a prompt in the queue again if it could not be removed', async () => {
  stubCloudService(() => createServiceResponse({}, 500));
  const { result, errors, entry } = openQueue();
  expect(await act(() => result.current.handleQueuedDelete(queued('b')))).toBe(false);
  expect(errors).toEqual(['The queued message could not be removed. Try again.']);
  expect(entry('b')?.queueMutation).toBeNull();
});

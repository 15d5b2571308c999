/*
 * Runs the hook with a real conversation thread and a faked session. In most steps, commands are
 * canceled through a projection and the hook is rendered again with the queue that is left. The
 * steps build on each other: the first render remembers the IDs of the user's own prompts, and the
 * later expectations rely on them.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { projection, record } from '../conversation/actor/actor-records-fixture';
import { exportActorCheckpoint } from '../conversation/thread/actor-checkpoint';
import { createConversationThread } from '../conversation/thread/conversation-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ChatSession } from './use-chat-session';
import { useAlertForPromptsRemovedByOthers } from './use-removed-prompts';

/**
 * `author` reads this at each call, so assigning another name switches the user between two
 * renders.
 */
let self = 'ann';
const author = (id: string) => ({ label: id, isSelf: id === self });

it("offers to restore the user's queued prompts that another person has removed", async () => {
  // The promise stays pending, so the test fails if restoring the second prompt waits for the
  // first.
  const restorePromptToComposer = vi.fn(
    (_command: { content: string }) => new Promise<void>(() => {}),
  );
  const thread = createConversationThread('c1', null, [], () => {});
  /**
   * Creates a session with the given queue. The messages a, b and c are the user's own, and d is from another person.
   */
  const sessionOf = (queue: string) =>
    ({
      restorePromptToComposer,
      thread: {
        threadStore: { state: thread.readState() },
        queuedMessages: [...queue].map((id) => ({
          inputId: id,
          authorId: id === 'd' ? 'bob' : 'ann',
        })),
        resolveQueuedAuthor: author,
      },
    }) as unknown as ChatSession;
  const { result, rerender } = renderHook(
    (queue: string) => useAlertForPromptsRemovedByOthers(sessionOf(queue), () => {}),
    { initialProps: 'abcd' },
  );
  const cancel = (id: string, canceled_by: string) =>
    record(id, { state: 'canceled', canceled_by });
  thread.applyProjection(projection(1, [cancel('a', 'ann')]));
  rerender('bcd');
  expect(result.current).toBeNull();
  // Exports the state and loads it into a new thread, to check that `canceledBy` is kept in a
  // checkpoint.
  const kept = exportActorCheckpoint(thread.readState());
  const again = createConversationThread('c1', kept, [], () => {}).readState();
  expect(again.commandsById.get('a')?.canceledBy).toBe('ann');

  const byBob = [...'bcd'].map((id, index) => ({
    ...cancel(id, 'bob'),
    actor_sequence: index + 2,
  }));
  thread.applyProjection(projection(2, byBob));
  // None of the prompts were written by eve, so she must not see an alert although the IDs are
  // still remembered.
  self = 'eve';
  rerender('');
  expect(result.current).toBeNull();
  self = 'ann';
  rerender('');
  expect(result.current?.message).toBe('bob removed your queued messages.');
  const agree = vi.spyOn(cloudApi, 'cancelConversationActor').mockResolvedValue();
  act(() => void result.current?.action?.onClick());
  const given = restorePromptToComposer.mock.calls.map(([{ content }]) => content);
  // Prompt d is missing because bob wrote it. The order is reversed, so that b ends up above c in
  // the composer.
  expect(given).toEqual(['Prompt c', 'Prompt b']);
  // The cancellations follow the order of the queue, unlike the restoring above.
  expect(agree.mock.calls.map(([, by, id]) => [by, id])).toEqual([
    ['ann', 'b'],
    ['ann', 'c'],
  ]);
  expect(result.current).toBeNull();
});

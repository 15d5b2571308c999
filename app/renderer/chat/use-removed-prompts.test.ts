import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { projection, record } from '../conversation/actor/actor-records-fixture';
import { exportActorCheckpoint } from '../conversation/thread/actor-checkpoint';
import { createConversationThread } from '../conversation/thread/conversation-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ChatSession } from './use-chat-session';
import { useRemovedPrompts } from './use-removed-prompts';

let self = 'ann';
const author = (id: string) => ({ label: id, isSelf: id === self });

it("offers to restore only those of the user's queued prompts that others have removed", async () => {
  /** The files of the prompt are never restored in this test. */
  const putBackPrompt = vi.fn((_command: { content: string }) => new Promise<void>(() => {}));
  const thread = createConversationThread('c1', null, [], () => {});
  /** In the queue, the messages a, b and c belong to the user, and d to another person. */
  const sessionOf = (queue: string) =>
    ({
      putBackPrompt,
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
    (queue: string) => useRemovedPrompts(sessionOf(queue), () => {}),
    { initialProps: 'abcd' },
  );
  const cancel = (id: string, canceled_by: string) =>
    record(id, { state: 'canceled', canceled_by });
  thread.applyProjection(projection(1, [cancel('a', 'ann')]));
  rerender('bcd');
  expect(result.current).toBeNull();
  // After the chat is opened again, it is still known who has removed the prompt.
  const kept = exportActorCheckpoint(thread.readState());
  const again = createConversationThread('c1', kept, [], () => {}).readState();
  expect(again.commandsById.get('a')?.canceledBy).toBe('ann');

  const byBob = [...'bcd'].map((id, index) => ({
    ...cancel(id, 'bob'),
    actor_sequence: index + 2,
  }));
  thread.applyProjection(projection(2, byBob));
  self = 'eve';
  rerender('');
  expect(result.current).toBeNull();
  self = 'ann';
  rerender('');
  expect(result.current?.message).toBe('bob removed your queued messages.');
  const agree = vi.spyOn(cloudApi, 'cancelConversationActor').mockResolvedValue();
  act(() => void result.current?.action?.onClick());
  const given = putBackPrompt.mock.calls.map(([{ content }]) => content);
  expect(given).toEqual(['Prompt c', 'Prompt b']);
  // This confirms the removal, so that the user's other computers don't offer these prompts again.
  expect(agree.mock.calls.map(([, by, id]) => [by, id])).toEqual([
    ['ann', 'b'],
    ['ann', 'c'],
  ]);
  expect(result.current).toBeNull();
});

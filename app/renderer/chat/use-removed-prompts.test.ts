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

it('gives the user back what others have taken out of the queue, and nothing else', async () => {
  /** Its files are still on their way. */
  const putBackPrompt = vi.fn((_command: { content: string }) => new Promise<void>(() => {}));
  const thread = createConversationThread('c1', null, [], () => {});
  /** In the queue wait a, b and c of the user, and d of somebody else. */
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
  // Whoever comes back to the chat still knows that it was he.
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
  // So that no other computer of his offers them again.
  expect(agree.mock.calls.map(([, by, id]) => [by, id])).toEqual([
    ['ann', 'b'],
    ['ann', 'c'],
  ]);
  expect(result.current).toBeNull();
});

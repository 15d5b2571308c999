import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { projection, record } from '../conversation/actor/actor-records-fixture';
import { createConversationThread } from '../conversation/thread/conversation-thread';
import type { ChatSession } from './use-chat-session';
import { useRemovedPrompts } from './use-removed-prompts';

/** The queue of a chat, in which "a", "b" and "c" are the user's own. */
function openQueue() {
  const putBackPrompt = vi.fn(async (_command: { content: string }) => {});
  const thread = createConversationThread('c1', null, [], () => {});
  const sessionOf = (waiting: string) =>
    ({
      putBackPrompt,
      thread: {
        threadStore: { state: thread.readState() },
        queuedMessages: [...waiting].map((id) => ({ inputId: id, authorId: id })),
        resolveQueuedAuthor: (id: string) => ({ isSelf: id !== 'd' }),
      },
    }) as unknown as ChatSession;
  const { result, rerender } = renderHook(
    (waiting: string) => useRemovedPrompts(sessionOf(waiting), () => {}),
    { initialProps: '' },
  );
  let revision = 0;
  const show = (waiting: string, canceled = '') => {
    const records = [...'abcd'].map((id, index) =>
      record(id, {
        actor_sequence: index + 1,
        state: canceled.includes(id) ? 'canceled' : 'pending',
      }),
    );
    thread.applyProjection(projection(++revision, records));
    rerender(waiting);
  };
  return { result, show, thread, putBackPrompt };
}

it('gives the user back what others have taken out of the queue, and nothing else', async () => {
  const { result, show, thread, putBackPrompt } = openQueue();
  show('abcd');
  thread.markQueuedCommandDeleting('a');
  show('bcd');
  show('bcd', 'a');
  expect(result.current).toBeNull();

  show('', 'abcd');
  expect(result.current?.message).toBe('Your queued messages were removed.');
  await act(async () => result.current?.action?.onClick());
  const given = putBackPrompt.mock.calls.map(([{ content }]) => content);
  expect(given).toEqual(['Prompt c', 'Prompt b']);
  expect(result.current).toBeNull();
});

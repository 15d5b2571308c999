import { useEffect, useMemo, useState } from 'react';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ChatAlert } from './chat-alerts';
import { queuedPrompts } from './marked-prompts';
import type { ChatSession } from './use-chat-session';

/** Offers the user to restore queued prompts that another person in a shared chat has removed. */
export function useRemovedPrompts(
  { thread, putBackPrompt }: Pick<ChatSession, 'thread' | 'putBackPrompt'>,
  focusComposer: () => void,
): ChatAlert | null {
  const [answers, setAnswers] = useState(0);
  const { resolveQueuedAuthor } = thread;
  const { commandsById } = thread.threadStore.state;
  const waiting = thread.queuedMessages
    .filter(({ authorId }) => resolveQueuedAuthor(authorId).isSelf)
    .map(({ inputId }) => inputId)
    .join(' ');
  useEffect(() => {
    for (const id of waiting.split(' ')) if (id && !queuedPrompts.has(id)) queuedPrompts.add(id);
  }, [waiting]);

  // Prompts can also be removed without a person, when the chat moves to another host. The stored list may contain
  // prompts of other users who have signed in on this computer.
  const canceled = [...commandsById.values()]
    .filter(
      ({ command, state, executionSequence, canceledBy }) =>
        state === 'canceled' &&
        executionSequence === null &&
        resolveQueuedAuthor(command.author_id).isSelf &&
        !(canceledBy && resolveQueuedAuthor(canceledBy).isSelf),
    )
    .map(({ command }) => command.command_id)
    .join(' ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer forgets some
  const removed = useMemo(
    () =>
      canceled.split(' ').flatMap((id) => (queuedPrompts.has(id) && commandsById.get(id)) || []),
    [canceled, answers],
  );
  const last = removed.at(-1);
  if (!last) return null;

  const forget = () => {
    for (const { command } of removed) {
      const { conversation_id, author_id, command_id } = command;
      queuedPrompts.delete(command_id);
      // The user's other computers offer the prompts until the user has removed them, too.
      cloudApi.cancelConversationActor(conversation_id, author_id, command_id).catch(() => {});
    }
    setAnswers((count) => count + 1);
  };
  const who = last.canceledBy ? resolveQueuedAuthor(last.canceledBy).label : 'Vostrel';
  const what = removed.length === 1 ? 'your queued message' : 'your queued messages';
  return {
    id: 'prompt-removed',
    message: `${who} removed ${what}.`,
    tone: 'info',
    loading: false,
    onDismiss: forget,
    action: {
      label: 'Edit',
      onClick() {
        forget();
        focusComposer();
        // Each prompt is inserted before the existing text, so they are restored in reverse order. None waits for the
        // files of another.
        for (const { command } of removed.toReversed()) void putBackPrompt(command);
      },
    },
  };
}

import { useEffect, useMemo, useState } from 'react';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ChatAlert } from './chat-alerts';
import { queuedPrompts } from './marked-prompts';
import type { ChatSession } from './use-chat-session';

/** Whoever shares a chat can empty its queue: what the user had written there is offered to him again. */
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

  // Where a chat gets another host, what waits there goes by itself. Others may have signed in here before.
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
      // His other computers offer it until he himself has removed it.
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
        // Each comes before what stands there, and waits for no other one's files.
        for (const { command } of removed.toReversed()) void putBackPrompt(command);
      },
    },
  };
}

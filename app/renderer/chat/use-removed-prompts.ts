import { useEffect, useMemo, useState } from 'react';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ChatAlert } from './chat-alerts';
import { queuedPrompts } from './stored-prompt-ids';
import type { ChatSession } from './use-chat-session';

/** Offers to restore the user's queued prompts that another person in a shared chat has removed. */
export function useAlertForPromptsRemovedByOthers(
  { thread, restorePromptToComposer }: Pick<ChatSession, 'thread' | 'restorePromptToComposer'>,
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

  // Finds the user's queued prompts that someone else has removed. Checks who wrote them, because `queuedPrompts` can
  // also contain prompts of other people who use this computer.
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer removes prompts from `queuedPrompts`
  const removed = useMemo(
    () =>
      canceled.split(' ').flatMap((id) => (queuedPrompts.has(id) && commandsById.get(id)) || []),
    [canceled, answers],
  );
  const lastRemoved = removed.at(-1);
  if (!lastRemoved) return null;

  const forget = () => {
    for (const { command } of removed) {
      const { conversation_id, author_id, command_id } = command;
      queuedPrompts.delete(command_id);
      // The prompt is already canceled. Canceling it again hides the notice about its removal on the user's other
      // devices.
      cloudApi.cancelConversationActor(conversation_id, author_id, command_id).catch(() => {});
    }
    setAnswers((count) => count + 1);
  };
  const remover = lastRemoved.canceledBy
    ? resolveQueuedAuthor(lastRemoved.canceledBy).label
    : 'Vostrel';
  const messages = removed.length === 1 ? 'your queued message' : 'your queued messages';
  return {
    id: 'prompt-removed',
    message: `${remover} removed ${messages}.`,
    tone: 'info',
    loading: false,
    onDismiss: forget,
    action: {
      label: 'Edit',
      onClick() {
        forget();
        focusComposer();
        // Restores the last prompt first, because each prompt is inserted before the existing text. Doesn't wait for
        // files, which could delay the other prompts.
        for (const { command } of removed.toReversed()) void restorePromptToComposer(command);
      },
    },
  };
}

import { useEffect, useMemo, useState } from 'react';
import type { ActorCommandEntry } from '../conversation/actor/actor-state';
import type { ChatAlert } from './chat-alerts';
import { queuedPrompts } from './marked-prompts';
import type { ChatSession } from './use-chat-session';

const hasNeverRun = ({ state, executionSequence }: ActorCommandEntry) =>
  state === 'canceled' && executionSequence === null;

/** It has begun, or the user takes it back himself, which he does before it is canceled. */
const isNoLongerMissed = ({ queueMutation, executionSequence }: ActorCommandEntry) =>
  queueMutation === 'deleting' || executionSequence !== null;

/** Whoever shares a chat can empty its queue: what the user had written there is offered to him again. */
export function useRemovedPrompts(
  { thread, putBackPrompt }: Pick<ChatSession, 'thread' | 'putBackPrompt'>,
  focusComposer: () => void,
): ChatAlert | null {
  const [answers, setAnswers] = useState(0);
  const { commandsById } = thread.threadStore.state;
  const waiting = thread.queuedMessages
    .filter(({ authorId }) => thread.resolveQueuedAuthor(authorId).isSelf)
    .map(({ inputId }) => inputId)
    .join(' ');
  const canceled = [...commandsById.values()]
    .filter(hasNeverRun)
    .map(({ command }) => command.command_id)
    .join(' ');

  // biome-ignore lint/correctness/useExhaustiveDependencies: answers change what is remembered
  const removed = useMemo(
    () => queuedPrompts.list().filter((id) => canceled.split(' ').includes(id)),
    [canceled, answers],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer that grows moves no queue
  useEffect(() => {
    const ids = waiting.split(' ').filter(Boolean);
    for (const id of queuedPrompts.list()) {
      const entry = commandsById.get(id);
      if (entry && isNoLongerMissed(entry)) queuedPrompts.delete(id);
    }
    for (const id of ids) if (!queuedPrompts.has(id)) queuedPrompts.add(id);
  }, [waiting]);

  if (removed.length === 0) return null;
  const forget = () => {
    for (const id of removed) queuedPrompts.delete(id);
    setAnswers((count) => count + 1);
  };
  return {
    id: 'prompt-removed',
    message:
      removed.length === 1
        ? 'Your queued message was removed.'
        : 'Your queued messages were removed.',
    tone: 'info',
    loading: false,
    onDismiss: forget,
    action: {
      label: 'Edit',
      async onClick() {
        forget();
        focusComposer();
        // Each comes before what stands there.
        for (const id of removed.toReversed()) {
          const entry = commandsById.get(id);
          if (entry) await putBackPrompt(entry.command);
        }
      },
    },
  };
}

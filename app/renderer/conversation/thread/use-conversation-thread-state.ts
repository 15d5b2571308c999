import { useLayoutEffect, useMemo, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { listQueuedCommands } from '../actor/command-queue';
import { haveOnlyAnswerTextsChanged } from '../rows/answer-text-changes';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import type { ConversationThreadStore } from './chat-thread';
import { type ConversationThread, createConversationThread } from './conversation-thread';
import type { PendingSubmission } from './pending-submissions';

/**
 * Returns the state of the conversation that a chat page shows, with the functions that change it. When the page opens
 * another conversation, `thread` remains the same object, and only its state is replaced.
 */
export function useConversationThreadState(
  conversationId: string | null,
  initialProjection: ActorProjection | null,
  initialPending: readonly PendingSubmission[],
  { onLocalCommand }: { onLocalCommand(conversationId: string): void },
): { thread: ConversationThread; threadStore: ConversationThreadStore } {
  const [thread] = useState(() =>
    createConversationThread(conversationId, initialProjection, initialPending, onLocalCommand),
  );
  // Doesn't use `useSyncExternalStore`, which would render the whole page for each new piece of an answer's text.
  const [state, setState] = useState(thread.readState);
  useLayoutEffect(() => {
    let rendered = thread.readState();
    setState(rendered);
    return thread.subscribe(() => {
      const current = thread.readState();
      if (haveOnlyAnswerTextsChanged(rendered, current)) return;
      rendered = current;
      setState(current);
    });
  }, [thread]);

  const threadStore = useMemo(() => {
    const messages = buildTranscriptRows(state);
    return {
      ...thread,
      state,
      messages,
      liveMessages: state.searchWindow
        ? buildTranscriptRows({ ...state, searchWindow: null })
        : messages,
      queuedCommands: listQueuedCommands(state),
    };
  }, [thread, state]);
  return { thread, threadStore };
}

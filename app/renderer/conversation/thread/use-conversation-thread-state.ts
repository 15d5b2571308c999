import { useLayoutEffect, useMemo, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { listQueuedCommands } from '../actor/command-queue';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import { hasOnlyMoreWords } from '../rows/growing-answer';
import type { ConversationThreadStore } from './chat-thread';
import { type ConversationThread, createConversationThread } from './conversation-thread';
import type { PendingSubmission } from './pending-submissions';

/** The thread of a chat page for as long as the page lives, whatever conversation it comes to show. */
export function useConversationThreadState(
  conversationId: string | null,
  initialProjection: ActorProjection | null,
  initialPending: readonly PendingSubmission[],
  { onLocalCommand }: { onLocalCommand(conversationId: string): void },
): { thread: ConversationThread; threadStore: ConversationThreadStore } {
  const [thread] = useState(() =>
    createConversationThread(conversationId, initialProjection, initialPending, onLocalCommand),
  );
  // Not `useSyncExternalStore`: it would draw each of an answer's many changes by itself.
  const [state, setState] = useState(thread.readState);
  useLayoutEffect(() => {
    let drawn = thread.readState();
    setState(drawn);
    return thread.subscribe(() => {
      const now = thread.readState();
      if (hasOnlyMoreWords(drawn, now)) return;
      drawn = now;
      setState(now);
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

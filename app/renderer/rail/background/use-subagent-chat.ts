import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import {
  actorProjectionReducer,
  createConversationActorState,
} from '../../conversation/actor/actor-projection-reducer';
import { buildTranscriptRows } from '../../conversation/rows/build-transcript-rows';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { preloadConversation } from '../../conversation/thread/preload-conversation';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';

interface SubagentChat {
  rows: readonly TranscriptRow[];
  isRunning: boolean;
}

function readChat(conversationId: string, projection: ActorProjection): SubagentChat {
  const state = actorProjectionReducer(createConversationActorState(conversationId), {
    type: 'projection_applied',
    projection,
  });
  return {
    rows: buildTranscriptRows(state),
    isRunning: projection.control.phase === 'running',
  };
}

/**
 * Loads the conversation of a subagent, and reloads it when its run changes. The old content remains visible meanwhile.
 */
export function useSubagentChat(run: DelegationRun, openConversationId: string | null) {
  const client = useQueryClient();
  const { child_conversation_id: conversationId, status, updated_at } = run;
  const [chat, setChat] = useState<SubagentChat | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must load again for a changed run or another attempt
  useEffect(() => {
    if (!conversationId) return;
    let isCurrent = true;
    preloadConversation(client, conversationId, {
      revalidate: true,
      // Loading a conversation can remove others from the cache. This keeps the one on the screen.
      getProtectedConversationId: () => openConversationId,
    }).then(
      ({ projection }) => {
        if (!isCurrent) return;
        setChat(readChat(conversationId, projection));
        setHasFailed(false);
      },
      () => isCurrent && setHasFailed(true),
    );
    return () => {
      isCurrent = false;
    };
  }, [client, conversationId, openConversationId, status, updated_at, attempt]);

  return {
    chat,
    hasFailed,
    tryAgain() {
      setHasFailed(false);
      setAttempt((count) => count + 1);
    },
  };
}

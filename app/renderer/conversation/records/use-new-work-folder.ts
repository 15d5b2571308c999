import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { TranscriptRow } from '../rows/transcript-row';
import { fetchConversationMetadataQuery } from './conversation-metadata';

const UNDER_WAY: readonly unknown[] = ['running', 'progress'];

/** How many steps the agent has behind it in the last turn. */
function stepsDone(rows: readonly TranscriptRow[]): number {
  const last = rows.at(-1);
  const groups = (last?.type === 'ai' && last.timelineBlocks) || [];
  return groups
    .flatMap((block) => block.groups ?? [])
    .flatMap(({ tool_calls }) => tool_calls ?? [])
    .filter(({ status }) => !UNDER_WAY.includes(status)).length;
}

/**
 * A chat gets a folder of its own when its agent first changes something. Without asking for it, the
 * window would look for the changes in the project's folder until the turn is over.
 */
export function useNewWorkFolder(
  conversation: Conversation | null,
  rows: readonly TranscriptRow[],
  isActorBusy: boolean,
): void {
  const client = useQueryClient();
  const id = conversation?.id;
  const { git } = (conversation?.metadata ?? {}) as {
    git?: { mode?: string } | null;
  };
  const isExpected = isActorBusy && git?.mode !== 'worktree';
  const steps = isExpected ? stepsDone(rows) : 0;
  useEffect(() => {
    if (!id || steps === 0) return;
    fetchConversationMetadataQuery(client, id, { revalidate: true }).catch(() => {
      // It is read again after the next step.
    });
  }, [client, id, steps]);
}

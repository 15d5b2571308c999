/*
 * Finds the newest to-do plan in the transcript rows and gives plan revisions their keys. The
 * search also notes whether a prompt follows the plan, which helps to decide if it belongs to an
 * earlier prompt. Rows and raw projections share one key function, so a plan can be matched
 * between them.
 */
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { TimelineBlock } from '../rows/timeline-block';
import type { AssistantTranscriptRow, TranscriptRow } from '../rows/transcript-row';
import type { TodoPlan } from './chat-thread';

/**
 * A change of either revision gives a new key, such as `plan-1.1:2:5`. Without a to-do revision
 * the last part is empty.
 */
const getRevisionKey = ({ block_id, revision, data }: TimelineBlock) =>
  [block_id, revision, data?.todo_revision].join(':');

export function getTodoListRevisionIds({ commands }: ActorProjection): string[] {
  return commands.flatMap(({ snapshot }) =>
    (snapshot?.units ?? [])
      .filter(({ type, data }) => type === 'timeline_block' && data.kind === 'todo_list')
      .map(({ data }) => getRevisionKey(data as unknown as TimelineBlock)),
  );
}

function newestTodoList(rows: readonly TranscriptRow[]) {
  let isFollowedByPrompt = false;
  for (const row of rows.toReversed()) {
    // The rows are read backwards, so a user row met before the plan comes after it in the chat.
    if (row.type === 'user') isFollowedByPrompt = true;
    if (row.type !== 'ai') continue;
    const block = row.timelineBlocks?.findLast(({ kind }) => kind === 'todo_list');
    if (block) return { row, block, isFollowedByPrompt };
  }
  return null;
}

/**
 * Turn IDs decide if both are known. Row order is the fallback.
 */
const isFromEarlier = (
  { requestTurnId }: AssistantTranscriptRow,
  currentTurnId: string | null,
  isFollowedByPrompt: boolean,
) => (requestTurnId && currentTurnId ? requestTurnId !== currentTurnId : isFollowedByPrompt);

/**
 * Returns the plan to show above the composer. A plan from an earlier prompt is only returned if it has unfinished
 * items.
 */
export function extractTodoPlan(
  rows: readonly TranscriptRow[],
  currentRequestTurnId: string | null,
): TodoPlan | null {
  const newest = newestTodoList(rows);
  const items = newest?.block.data?.items;
  // If the newest plan is empty, nothing is shown; the search doesn't go on to an older one.
  if (!newest || !items?.length) return null;
  const { row, block, isFollowedByPrompt } = newest;
  const lastPrompt = rows.findLast((candidate) => candidate.type === 'user');
  const currentTurnId = currentRequestTurnId ?? lastPrompt?.requestTurnId ?? null;
  const fromEarlierPrompt = isFromEarlier(row, currentTurnId, isFollowedByPrompt);
  const completedCount = items.filter(({ status }) => status === 'completed').length;
  // A finished plan stays visible during its own prompt and disappears once a later prompt exists.
  if (fromEarlierPrompt && completedCount === items.length) return null;
  return {
    revisionKey: getRevisionKey(block),
    intentSummary: block.data?.intent_summary ?? '',
    items,
    completedCount,
    totalCount: items.length,
    fromEarlierPrompt,
  };
}

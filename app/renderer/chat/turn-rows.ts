import { AWAITS_PERMISSION } from '../../../base/common/awaited-answer';
import { type ToolCall, toolCallsOf } from '../conversation/rows/timeline-block';
import type { TranscriptRow } from '../conversation/rows/transcript-row';

interface ActiveTurn {
  commandId: string | null;
  assistantMessageId: string | null;
}

export const isActiveTurnRow = (
  row: TranscriptRow,
  { commandId, assistantMessageId }: ActiveTurn,
): boolean =>
  row.type === 'ai' &&
  (row.turnId === commandId || (row.messageId !== null && row.messageId === assistantMessageId));

const awaitsPermission = ({ status_text }: ToolCall) => status_text === AWAITS_PERMISSION;

/** The turn of an agent who has been answered, and still says that he waits. */
export function withoutAnsweredQuestions(row: TranscriptRow): TranscriptRow {
  if (row.type !== 'ai' || !toolCallsOf(row.timelineBlocks ?? []).some(awaitsPermission)) {
    return row;
  }
  const answered = (call: ToolCall) =>
    awaitsPermission(call) ? { ...call, status_text: '' } : call;
  const timelineBlocks = row.timelineBlocks?.map(({ groups, ...block }) => ({
    ...block,
    groups: groups?.map((group) => ({ ...group, tool_calls: group.tool_calls?.map(answered) })),
  }));
  return { ...row, timelineBlocks: timelineBlocks ?? null };
}

/** How the turn has last started the project's app, whose page can then be opened from its answer. */
export const previewRunOf = (row: TranscriptRow | undefined): ToolCall | undefined =>
  row?.type === 'ai'
    ? toolCallsOf(row.timelineBlocks ?? []).findLast(
        ({ tool_name, status }) => tool_name === 'preview_run' && status === 'completed',
      )
    : undefined;

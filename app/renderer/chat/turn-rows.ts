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

/** What the agent has called and brought to its end in an answer. */
export const completedCallsOf = (row: TranscriptRow | undefined): ToolCall[] =>
  row?.type === 'ai'
    ? toolCallsOf(row.timelineBlocks ?? []).filter(({ status }) => status === 'completed')
    : [];

/** How the turn has last started the project's app, whose page can then be opened from its answer. */
export const previewRunOf = (row: TranscriptRow | undefined): ToolCall | undefined =>
  completedCallsOf(row).findLast(({ tool_name }) => tool_name === 'preview_run');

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

/** How the turn has last started the project's app, whose page can then be opened from its answer. */
export const previewRunOf = (row: TranscriptRow | undefined): ToolCall | undefined =>
  row?.type === 'ai'
    ? toolCallsOf(row.timelineBlocks ?? []).findLast(
        ({ tool_name, status }) => tool_name === 'preview_run' && status === 'completed',
      )
    : undefined;

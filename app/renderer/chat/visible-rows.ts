import { applyAnswerPreview } from '../conversation/rows/apply-answer-preview';
import type { NextAction, TranscriptRow } from '../conversation/rows/transcript-row';
import type { AnswerText } from '../conversation/thread/chat-thread';

function hasContent(row: TranscriptRow): boolean {
  if (row.type === 'notice' || row.content.trim()) return true;
  // A prompt without text is visible if it has files.
  if (row.type === 'user') return Boolean(row.attachmentFilenames?.length);
  return (
    row.isStreaming ||
    row.assistantError !== null ||
    Boolean(row.timelineBlocks?.length || row.streamingMessages?.length) ||
    Boolean(row.answerText?.text.trim())
  );
}

export interface RowSources {
  messages: TranscriptRow[];
  /** The temporary rows of prompts that aren't part of the conversation yet. */
  preparingMessages: readonly TranscriptRow[];
  answerPreview: AnswerText | null;
  previewConversationId: string | null;
}

/** Returns the rows that have visible content. */
export function getVisibleRows({
  messages,
  preparingMessages,
  answerPreview,
  previewConversationId,
}: RowSources): TranscriptRow[] {
  const messageRowIds = new Set(messages.map(({ rowId }) => rowId));
  // A prompt can briefly be in both `messages` and `preparingMessages`. Shows it only once.
  const preparing = preparingMessages.filter(({ rowId }) => !messageRowIds.has(rowId));
  return applyAnswerPreview(
    [...messages, ...preparing],
    answerPreview,
    previewConversationId,
  ).filter(hasContent);
}

const NO_ACTIONS: readonly NextAction[] = [];

/** Returns the next steps that the agent suggests after its latest answer. */
export function getSuggestedNextActions(rows: readonly TranscriptRow[]): readonly NextAction[] {
  const lastRow = rows.at(-1);
  return lastRow?.type === 'ai' && !lastRow.isStreaming ? lastRow.nextActions : NO_ACTIONS;
}

import type { AnswerText } from '../thread/chat-thread';
import type { AssistantTranscriptRow, TranscriptRow } from './transcript-row';

/** Whether the service's record carries words of the answer by now. */
export const hasAnswerText = ({ answerText, content }: AssistantTranscriptRow): boolean =>
  (answerText?.text ?? content).trim() !== '';

/** The rows with the words that came ahead of the record. */
export function applyAnswerPreview(
  rows: TranscriptRow[],
  preview: AnswerText | null,
  conversationId: string | null,
): TranscriptRow[] {
  if (!preview?.content || preview.conversationId !== conversationId) return rows;
  return rows.map((row) =>
    row.type === 'ai' &&
    row.messageId === preview.messageId &&
    row.isStreaming &&
    !hasAnswerText(row)
      ? { ...row, answerText: { text: preview.content, blocks: [] } }
      : row,
  );
}

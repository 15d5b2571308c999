import type { AnswerText } from '../thread/chat-thread';
import type { AssistantTranscriptRow, TranscriptRow } from './transcript-row';

/** Whether the cloud service's record of the answer contains text yet. */
export const hasAnswerText = ({ answerText, content }: AssistantTranscriptRow): boolean =>
  (answerText?.text ?? content).trim() !== '';

/** Shows an answer's text in its row while it is being streamed, until the cloud service has saved the text. */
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

import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';

const DESCRIPTION_LENGTH = 320;

/** The prompts of a transcript: the same list for as long as they are the same. */
export function createPromptReader() {
  let prompts: UserTranscriptRow[] = [];
  return (rows: readonly TranscriptRow[]) => {
    const next = rows.filter((row) => row.type === 'user');
    const isSame = next.length === prompts.length && next.every((row, i) => row === prompts[i]);
    if (!isSame) prompts = next;
    return prompts;
  };
}

/** The prompt that the row belongs to. */
export function promptOf(rows: readonly TranscriptRow[], rowKey: string | null): string | null {
  const place = rows.findIndex(({ rowId }) => rowId === rowKey);
  return rows.slice(0, place + 1).findLast(({ type }) => type === 'user')?.rowId ?? null;
}

/** How the answer to a prompt begins. */
export function describeAnswer(rows: readonly TranscriptRow[], promptKey: string): string {
  const start = rows.findIndex(({ rowId }) => rowId === promptKey) + 1;
  for (const row of rows.slice(start)) {
    if (row.type === 'user') break;
    const text = row.type === 'ai' ? row.answerText?.text || row.content : '';
    const preview = markdownToPlainPreview(text, DESCRIPTION_LENGTH);
    if (preview) return preview;
  }
  return '';
}

import { holdsKey, promptsIn } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';

const DESCRIPTION_LENGTH = 320;

/** The prompts of a transcript: the same list for as long as they are the same. */
export function createPromptReader() {
  let prompts: UserTranscriptRow[] = [];
  return (rows: readonly TranscriptRow[]) => {
    const next = rows.flatMap(promptsIn);
    const isSame = next.length === prompts.length && next.every((row, i) => row === prompts[i]);
    if (!isSame) prompts = next;
    return prompts;
  };
}

/** The prompt that the row belongs to, or that begins a part of it. */
export function promptOf(rows: readonly TranscriptRow[], key: string | null): string | null {
  const place = rows.findIndex((row) => key !== null && holdsKey(row, key));
  const row = rows[place];
  if (!row || row.type === 'user' || row.rowId !== key) return row ? key : null;
  return rows.slice(0, place).flatMap(promptsIn).at(-1)?.rowId ?? null;
}

/** How the answer to a prompt begins. */
export function describeAnswer(rows: readonly TranscriptRow[], promptKey: string): string {
  const start = rows.findIndex((row) => holdsKey(row, promptKey));
  for (const row of rows.slice(start)) {
    if (row.rowId === promptKey) continue;
    if (row.type === 'user') break;
    const text = row.type === 'ai' ? row.answerText?.text || row.content : '';
    const preview = markdownToPlainPreview(text, DESCRIPTION_LENGTH);
    if (preview) return preview;
  }
  return '';
}

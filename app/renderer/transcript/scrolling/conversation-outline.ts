/*
 * Relates transcript rows to the prompts that they contain or answer. A prompt can be a row of its
 * own or sit inside an answer as a steering prompt, so the lookups go through `containsRowKey` and
 * `listPromptsInRow` instead of comparing row IDs alone.
 */
import { containsRowKey, listPromptsInRow } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';

const DESCRIPTION_LENGTH = 320;

/** Returns a function that finds the prompts in rows. The function returns the same array until the prompts change. */
export function createPromptSelector(): (rows: readonly TranscriptRow[]) => UserTranscriptRow[] {
  let prompts: UserTranscriptRow[] = [];
  return (rows) => {
    const newPrompts = rows.flatMap(listPromptsInRow);
    // Compares by identity, so a prompt that was replaced by an equal copy counts as a change.
    const isSame =
      newPrompts.length === prompts.length && newPrompts.every((row, i) => row === prompts[i]);
    if (!isSame) prompts = newPrompts;
    return prompts;
  };
}

export function findPrecedingPromptKey(
  rows: readonly TranscriptRow[],
  rowKey: string | null,
): string | null {
  const index = rows.findIndex((row) => rowKey !== null && containsRowKey(row, rowKey));
  const row = rows[index];
  // The key of a prompt, even one inside an answer, is its own result. Only an answer's own key
  // leads to the search in earlier rows.
  if (!row || row.type === 'user' || row.rowId !== rowKey) return row ? rowKey : null;
  return rows.slice(0, index).flatMap(listPromptsInRow).at(-1)?.rowId ?? null;
}

/** Returns the beginning of the answer to a prompt. */
export function getAnswerPreview(rows: readonly TranscriptRow[], promptKey: string): string {
  const start = rows.findIndex((row) => containsRowKey(row, promptKey));
  for (const row of rows.slice(start)) {
    // Without this, the prompt's own row would end the loop at the `user` check below.
    if (row.rowId === promptKey) continue;
    if (row.type === 'user') break;
    const text = row.type === 'ai' ? row.answerText?.text || row.content : '';
    const preview = markdownToPlainPreview(text, DESCRIPTION_LENGTH);
    if (preview) return preview;
  }
  return '';
}

import type {
  AssistantTranscriptRow,
  PromptDuringAnswer,
  TranscriptRow,
  UserTranscriptRow,
} from './transcript-row';

/** Returns the prompts that a row shows. An answer contains the prompts that were sent to the agent during its turn. */
export function listPromptsInRow(row: TranscriptRow): UserTranscriptRow[] {
  if (row.type === 'user') return [row];
  return row.type === 'ai' ? (row.steering ?? []).map(({ prompt }) => prompt) : [];
}

export const containsRowKey = (row: TranscriptRow, key: string): boolean =>
  row.rowId === key || listPromptsInRow(row).some(({ rowId }) => rowId === key);

/** Finds where an answer should show the prompts that the user sent while the agent was working. */
export function findPromptPositionsInAnswer(
  { timelineBlocks, isStreaming }: AssistantTranscriptRow,
  promptsSentDuringTurn: readonly UserTranscriptRow[],
): PromptDuringAnswer[] {
  const unusedBlocks = (timelineBlocks ?? []).filter(({ kind }) => kind === 'user_steer');
  const takeBlock = (prompt: UserTranscriptRow) => {
    let index = unusedBlocks.findIndex(({ data }) => data?.content === prompt.content);
    // Redacting secrets changes a prompt's text, so there may be no block with the same text. In that case, uses a
    // block that doesn't belong to any other prompt.
    if (index < 0) {
      index = unusedBlocks.findIndex(
        ({ data }) => !promptsSentDuringTurn.some(({ content }) => content === data?.content),
      );
    }
    return index < 0 ? undefined : unusedBlocks.splice(index, 1)[0];
  };

  const placedPrompts: PromptDuringAnswer[] = [];
  for (const prompt of promptsSentDuringTurn) {
    const block = takeBlock(prompt);
    if (block || isStreaming) placedPrompts.push({ prompt, blockId: block?.block_id ?? null });
  }
  return placedPrompts;
}

/**
 * Caches the row that combines an answer with the prompts sent during it, so that an unchanged answer keeps the same
 * row object.
 */
const rowsWithPrompts = new WeakMap<AssistantTranscriptRow, AssistantTranscriptRow>();

/**
 * Adds the prompts that were sent during a turn to the row of the turn's answer. Returns the same object for the same
 * prompts, so that the row isn't rendered again.
 */
export function addPromptsSentDuringAnswer(
  answer: AssistantTranscriptRow,
  promptsDuringAnswer: readonly PromptDuringAnswer[] = [],
): AssistantTranscriptRow {
  if (promptsDuringAnswer.length === 0) return answer;
  const cachedRow = rowsWithPrompts.get(answer);
  const isSame =
    cachedRow?.steering?.length === promptsDuringAnswer.length &&
    cachedRow.steering.every(({ prompt }, index) => prompt === promptsDuringAnswer[index]?.prompt);
  if (isSame) return cachedRow;
  const rowWithPrompts = { ...answer, steering: promptsDuringAnswer };
  rowsWithPrompts.set(answer, rowWithPrompts);
  return rowWithPrompts;
}

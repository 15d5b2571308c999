import type {
  AssistantTranscriptRow,
  SteeringPrompt,
  TranscriptRow,
  UserTranscriptRow,
} from './transcript-row';

/** Returns the prompts that a row shows. An answer contains the prompts that were sent to the agent during its turn. */
export function listPromptsInRow(row: TranscriptRow): UserTranscriptRow[] {
  if (row.type === 'user') return [row];
  return row.type === 'ai' ? (row.steering ?? []).map(({ prompt }) => prompt) : [];
}

/** Whether the key belongs to the row itself or to a prompt that the row contains. */
export const containsRowKey = (row: TranscriptRow, key: string): boolean =>
  row.rowId === key || listPromptsInRow(row).some(({ rowId }) => rowId === key);

/**
 * Finds where an answer shows the prompts that were sent to the agent during its turn. Leaves out prompts without a
 * place in a finished answer, such as those of a repeated turn.
 */
export function placeSteeringPrompts(
  { timelineBlocks, isStreaming }: AssistantTranscriptRow,
  prompts: readonly UserTranscriptRow[],
): SteeringPrompt[] {
  const blocks = (timelineBlocks ?? []).filter(({ kind }) => kind === 'user_steer');
  return prompts.flatMap((prompt) => {
    const equalIndex = blocks.findIndex(({ data }) => data?.content === prompt.content);
    // Finds the block with the same text. A block hides secrets, so its text may differ from the prompt. In this case,
    // uses the first block that matches no other prompt.
    const blockIndex =
      equalIndex >= 0
        ? equalIndex
        : blocks.findIndex(({ data }) => !prompts.some(({ content }) => content === data?.content));
    const [block] = blockIndex < 0 ? [] : blocks.splice(blockIndex, 1);
    return block || isStreaming ? { prompt, blockId: block?.block_id ?? null } : [];
  });
}

const withSteering = new WeakMap<AssistantTranscriptRow, AssistantTranscriptRow>();

export function addSteeringPrompts(
  row: AssistantTranscriptRow,
  steering: readonly SteeringPrompt[] = [],
): AssistantTranscriptRow {
  if (steering.length === 0) return row;
  const cachedRow = withSteering.get(row);
  const isSame =
    cachedRow?.steering?.length === steering.length &&
    cachedRow.steering.every(({ prompt }, index) => prompt === steering[index]?.prompt);
  if (isSame) return cachedRow;
  const steered = { ...row, steering };
  withSteering.set(row, steered);
  return steered;
}

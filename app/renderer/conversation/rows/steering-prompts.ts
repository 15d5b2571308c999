import type {
  AssistantTranscriptRow,
  SteeringPrompt,
  TranscriptRow,
  UserTranscriptRow,
} from './transcript-row';

/** Returns the prompts that a row shows, including those that have steered its answer. */
export function promptsIn(row: TranscriptRow): UserTranscriptRow[] {
  if (row.type === 'user') return [row];
  return row.type === 'ai' ? (row.steering ?? []).map(({ prompt }) => prompt) : [];
}

/** Whether the key belongs to the row or to a prompt within it. */
export const holdsKey = (row: TranscriptRow, key: string): boolean =>
  row.rowId === key || promptsIn(row).some(({ rowId }) => rowId === key);

/**
 * Finds the places of steering prompts within an answer. A repeated turn has no places for them, because it received
 * them as a part of its prompt.
 */
export function placeSteering(
  { timelineBlocks, isStreaming }: AssistantTranscriptRow,
  prompts: readonly UserTranscriptRow[],
): SteeringPrompt[] {
  const blocks = (timelineBlocks ?? []).filter(({ kind }) => kind === 'user_steer');
  return prompts.flatMap((prompt) => {
    const equalIndex = blocks.findIndex(({ data }) => data?.content === prompt.content);
    // The turn's blocks hide secrets. A prompt without an equal block gets the first block that no other prompt is
    // equal to.
    const place =
      equalIndex >= 0
        ? equalIndex
        : blocks.findIndex(({ data }) => !prompts.some(({ content }) => content === data?.content));
    const [block] = place < 0 ? [] : blocks.splice(place, 1);
    return block || isStreaming ? { prompt, blockId: block?.block_id ?? null } : [];
  });
}

const withSteering = new WeakMap<AssistantTranscriptRow, AssistantTranscriptRow>();

export function noteSteering(
  row: AssistantTranscriptRow,
  steering: readonly SteeringPrompt[] = [],
): AssistantTranscriptRow {
  if (steering.length === 0) return row;
  const known = withSteering.get(row);
  const isSame =
    known?.steering?.length === steering.length &&
    known.steering.every(({ prompt }, place) => prompt === steering[place]?.prompt);
  if (isSame) return known;
  const steered = { ...row, steering };
  withSteering.set(row, steered);
  return steered;
}

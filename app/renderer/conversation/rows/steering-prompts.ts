import type {
  AssistantTranscriptRow,
  SteeringPrompt,
  TranscriptRow,
  UserTranscriptRow,
} from './transcript-row';

/** What people say in a row. */
export function promptsIn(row: TranscriptRow): UserTranscriptRow[] {
  if (row.type === 'user') return [row];
  return row.type === 'ai' ? (row.steering ?? []).map(({ prompt }) => prompt) : [];
}

/** Whether the key is that of the row, or of a prompt in it. */
export const holdsKey = (row: TranscriptRow, key: string): boolean =>
  row.rowId === key || promptsIn(row).some(({ rowId }) => rowId === key);

/** The places of those that stand in the answer. A turn that was asked for again has heard them as one prompt. */
export function placeSteering(
  { timelineBlocks, isStreaming }: AssistantTranscriptRow,
  prompts: readonly UserTranscriptRow[],
): SteeringPrompt[] {
  const blocks = (timelineBlocks ?? []).filter(({ kind }) => kind === 'user_steer');
  return prompts.flatMap((prompt) => {
    const isSame = blocks.findIndex(({ data }) => data?.content === prompt.content);
    // Secrets are hidden in what a turn tells: then it is the first that nobody else has said.
    const place =
      isSame >= 0
        ? isSame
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
  const noted = { ...row, steering };
  withSteering.set(row, noted);
  return noted;
}

import type { TranscriptRow } from '../conversation/rows/transcript-row';

interface ActiveTurn {
  commandId: string | null;
  assistantMessageId: string | null;
}

export const isActiveTurnRow = (
  row: TranscriptRow,
  { commandId, assistantMessageId }: ActiveTurn,
): boolean =>
  row.type === 'ai' &&
  (row.turnId === commandId || (row.messageId !== null && row.messageId === assistantMessageId));

/** Whether the turn has started the project's app, whose page can then be opened from its answer. */
export function hasCompletedPreviewRun(row: TranscriptRow): boolean {
  if (row.type !== 'ai') return false;
  const calls = row.timelineBlocks
    ?.flatMap(({ groups }) => groups ?? [])
    .flatMap(({ tool_calls }) => tool_calls ?? []);
  return Boolean(
    calls?.some(({ tool_name, status }) => tool_name === 'preview_run' && status === 'completed'),
  );
}

/** What a row's turn was asked for. */
export const precedingPrompt = (
  rows: readonly TranscriptRow[],
  index: number,
): string | undefined => {
  for (let place = index - 1; place >= 0; place--) {
    const row = rows[place];
    if (row?.type === 'user' && row.content) return row.content;
  }
  return undefined;
};

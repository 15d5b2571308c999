/*
 * Turns the sample rows into sections, each within its own provider of the given actions. Most
 * rows are fixed; `GrowingAnswer` instead raises a length by timer, cuts its text there and has
 * the rows built again for each step.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { ChatMessageRow } from '../messages/chat-message-row';
import { type TranscriptActions, TranscriptActionsProvider } from '../messages/transcript-actions';
import { answers } from './answers';
import { createStreamingAnswerRows, transcripts } from './row-samples';

/**
 * A row with an artifact gets a handler that does nothing, while other rows get none.
 */
const Rows = ({ rows }: { rows: TranscriptRow[] }) =>
  rows.map((row, index) => (
    <div key={row.rowId} className="chat-message-list__row" data-index={index}>
      <ChatMessageRow
        message={row}
        turnRunning={row.type === 'ai' && row.isStreaming}
        showStreamingIndicator
        onOpenPreviewArtifact={row.type === 'ai' && row.artifactMetadata ? () => {} : undefined}
      />
    </div>
  ));

/**
 * One step each 5 ms with 6 characters makes at most 1200 characters a second.
 */
const CHANGES_PER_SECOND = 200;
const longAnswer = Array.from({ length: 60 }, () => answers['An answer']).join('\n\n');

/**
 * Shows an answer to which words are added continuously. With `?from=0.5` in the URL, it begins with half of the text.
 */
function GrowingAnswer() {
  // Without the parameter the text starts empty; with 1 it is complete at once and no timer
  // starts.
  const from = Number(new URLSearchParams(location.search).get('from') ?? 0);
  const [length, setLength] = useState(Math.round(longAnswer.length * from));
  const isDone = length >= longAnswer.length;
  useEffect(() => {
    if (isDone) return;
    // The effect runs again just when `isDone` changes, so the timer must add to the known length
    // and not to the one it closed over.
    const timer = setInterval(() => setLength((known) => known + 6), 1000 / CHANGES_PER_SECOND);
    return () => clearInterval(timer);
  }, [isDone]);
  // The last step may go past the end, which `slice` tolerates.
  return <Rows rows={createStreamingAnswerRows(longAnswer.slice(0, length), isDone)} />;
}

/** Creates sections that show rows of each type, in all their states. */
export const createRowSamples = (actions: TranscriptActions): Record<string, ReactNode> =>
  Object.fromEntries(
    [
      ...Object.entries(transcripts).map(([name, rows]) => [name, <Rows key={name} rows={rows} />]),
      ['Growing answer', <GrowingAnswer key="growing" />],
    ].map(([name, rows]) => [
      name,
      <TranscriptActionsProvider key={String(name)} value={actions}>
        {rows}
      </TranscriptActionsProvider>,
    ]),
  );

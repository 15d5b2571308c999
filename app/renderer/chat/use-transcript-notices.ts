/*
 * Keeps two kinds of notices beside a chat's rows and merges them into the rows that the
 * transcript shows. Model changes collect in a list through the returned callback, while the
 * notice about summarized messages is derived from a flag during rendering. New notices are placed
 * by the live rows, even while the user views older rows around a search result.
 */
import { useCallback, useMemo, useState } from 'react';
import { getAnswerRowId } from '../conversation/rows/build-assistant-row';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { useLatest } from '../kit/use-latest';
import {
  addModelChangeNotice,
  createNoticeAfter,
  insertNotices,
  type TranscriptNotice,
} from './transcript-notices';

/** Adds notices to the transcript when the model changes, and when older messages are summarized. */
export function useTranscriptNotices(
  conversationId: string | null,
  { rows, liveRows }: { rows: TranscriptRow[]; liveRows: TranscriptRow[] },
  queuedMessages: readonly { inputId: string }[],
  /** Whether older messages have been summarized since the chat was opened. */
  isCompacted: boolean,
) {
  const [models, setModels] = useState<TranscriptNotice[]>([]);
  const [compaction, setCompaction] = useState<TranscriptNotice | null>(null);
  const [shownId, setShownId] = useState(conversationId);
  // Setting state while rendering makes React render again before it shows anything, so the
  // previous chat's notice never appears in the new chat. The flag is compared in that next
  // render.
  if (shownId !== conversationId) {
    setShownId(conversationId);
    setCompaction(null);
  } else if (isCompacted !== (compaction !== null)) {
    setCompaction(isCompacted ? createNoticeAfter(liveRows, { kind: 'context-compacted' }) : null);
  }

  const latest = useLatest({ liveRows, queuedMessages });
  const modelChanged = useCallback(
    (label: string, provider: string) => {
      // Reads the rows and the queue at call time, so the callback needn't be rebuilt whenever a
      // streamed answer changes them.
      const { liveRows, queuedMessages } = latest();
      const waiting = queuedMessages.map(({ inputId }) => getAnswerRowId(inputId));
      const notice = { kind: 'model-change', label, provider } as const;
      const added = createNoticeAfter(liveRows, notice, waiting);
      setModels((notices) => addModelChangeNotice(notices, added));
    },
    [latest],
  );
  const notices = useMemo(
    () => (compaction ? [...models, compaction] : models),
    [models, compaction],
  );
  const changes = models.flatMap(({ notice }) => (notice.kind === 'model-change' ? notice : []));
  return {
    shownRows: useMemo(
      () => insertNotices(rows, notices, rows === liveRows),
      [rows, liveRows, notices],
    ),
    latestModelChange: changes.at(-1) ?? null,
    modelChanged,
  };
}

import type { NoticeTranscriptRow, TranscriptRow } from '../conversation/rows/transcript-row';

/** A notice in the transcript about something that happened between two messages. */
export interface TranscriptNotice {
  id: string;
  /**
   * The IDs of the rows before the notice. The notice follows the last one that still exists, or precedes all messages
   * if the list is empty.
   */
  afterRowIds: readonly string[];
  notice: NoticeTranscriptRow['notice'];
}

const newNoticeId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/**
 * Creates a notice at the end of the transcript. The notice remembers several of the rows above it, so that it keeps
 * its place even if one of those rows disappears.
 */
export const createNoticeAfter = (
  rows: readonly TranscriptRow[],
  notice: TranscriptNotice['notice'],
  awaitedRowIds: readonly string[] = [],
): TranscriptNotice => ({
  id: newNoticeId(),
  afterRowIds: [...rows.slice(-2).map(({ rowId }) => rowId), ...awaitedRowIds],
  notice,
});

/** Adds a notice about a change of the model. Before the first message, only the latest of these notices is kept. */
export const addModelChangeNotice = (
  notices: readonly TranscriptNotice[],
  newNotice: TranscriptNotice,
): TranscriptNotice[] => [
  ...notices.filter(({ afterRowIds }) => afterRowIds.length + newNotice.afterRowIds.length > 0),
  newNotice,
];

const createNoticeRow = ({ id, notice }: TranscriptNotice): NoticeTranscriptRow => ({
  type: 'notice',
  rowId: `${notice.kind}:${id}`,
  content: '',
  notice,
});

/**
 * Inserts notices into the transcript. A notice is left out if all rows that it refers to are gone. The exception is a
 * notice about summarized messages, which is then placed at the end.
 */
export function insertNotices(
  rows: TranscriptRow[],
  notices: readonly TranscriptNotice[],
  showsLatestRows = true,
): TranscriptRow[] {
  const isCompaction = ({ notice }: TranscriptNotice) => notice.kind === 'context-compacted';
  if (notices.length === 0) return rows;
  if (rows.length === 0 && !notices.some(isCompaction)) return rows;

  const rowIds = new Set(rows.map(({ rowId }) => rowId));
  const firstRows: NoticeTranscriptRow[] = [];
  const rowsAfter = new Map<string, NoticeTranscriptRow[]>();
  const lastRows: NoticeTranscriptRow[] = [];
  for (const notice of notices) {
    const noticeRow = createNoticeRow(notice);
    const precedingId = notice.afterRowIds.findLast((id) => rowIds.has(id));
    if (notice.afterRowIds.length === 0) {
      firstRows.push(noticeRow);
    } else if (precedingId) {
      rowsAfter.set(precedingId, [...(rowsAfter.get(precedingId) ?? []), noticeRow]);
    } else if (showsLatestRows && isCompaction(notice)) {
      lastRows.push(noticeRow);
    }
  }
  const otherRows = rows.flatMap((row) => [row, ...(rowsAfter.get(row.rowId) ?? [])]);
  return [...firstRows, ...otherRows, ...lastRows];
}

import type { NoticeTranscriptRow, TranscriptRow } from '../conversation/rows/transcript-row';

/** A notice in the transcript about something that happened between two messages. */
export interface TranscriptNotice {
  id: string;
  /** The notice is shown after the last of these rows that exists. Empty for a notice before the first message. */
  afterRowIds: readonly string[];
  notice: NoticeTranscriptRow['notice'];
}

const newNoticeId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/**
 * Creates a notice after the current end of the transcript. It lists several rows, because a canceled answer may
 * disappear, and awaited rows may never arrive.
 */
export const noticeAfter = (
  rows: readonly TranscriptRow[],
  notice: TranscriptNotice['notice'],
  awaitedRowIds: readonly string[] = [],
): TranscriptNotice => ({
  id: newNoticeId(),
  afterRowIds: [...rows.slice(-2).map(({ rowId }) => rowId), ...awaitedRowIds],
  notice,
});

/** Adds a notice about a change of the model. Before the first message, it replaces earlier ones. */
export const withModelChange = (
  notices: readonly TranscriptNotice[],
  added: TranscriptNotice,
): TranscriptNotice[] => [
  ...notices.filter(({ afterRowIds }) => afterRowIds.length + added.afterRowIds.length > 0),
  added,
];

const createNoticeRow = ({ id, notice }: TranscriptNotice): NoticeTranscriptRow => ({
  type: 'notice',
  rowId: `${notice.kind}:${id}`,
  content: '',
  notice,
});

/**
 * Inserts the notices into the rows. If none of a notice's rows exists anymore, a notice about summarized messages
 * moves to the end, and others are left out.
 */
export function withNotices(
  rows: TranscriptRow[],
  notices: readonly TranscriptNotice[],
  isPresent = true,
): TranscriptRow[] {
  const isCompaction = ({ notice }: TranscriptNotice) => notice.kind === 'context-compacted';
  if (notices.length === 0 || (rows.length === 0 && !notices.some(isCompaction))) return rows;
  const shown = new Set(rows.map(({ rowId }) => rowId));
  const first = notices.filter(({ afterRowIds }) => afterRowIds.length === 0);
  const places = new Map(
    notices.map((notice) => [notice, notice.afterRowIds.findLast((id) => shown.has(id))]),
  );
  const lost = notices.filter(
    (notice) => isPresent && !first.includes(notice) && !places.get(notice) && isCompaction(notice),
  );
  return [
    ...first.map(createNoticeRow),
    ...rows.flatMap((row) => [
      row,
      ...notices.filter((notice) => places.get(notice) === row.rowId).map(createNoticeRow),
    ]),
    ...lost.map(createNoticeRow),
  ];
}

import type { NoticeTranscriptRow, TranscriptRow } from '../conversation/rows/transcript-row';

/** Something that happened to the chat between two of its messages. */
export interface TranscriptNotice {
  id: string;
  /** It stands after the last of these rows that is there; before the first message it has none. */
  afterRowIds: readonly string[];
  notice: NoticeTranscriptRow['notice'];
}

const newNoticeId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/** An answer that is stopped early goes away, and of the rows that are awaited some never come. */
export const noticeAfter = (
  rows: readonly TranscriptRow[],
  notice: TranscriptNotice['notice'],
  awaitedRowIds: readonly string[] = [],
): TranscriptNotice => ({
  id: newNoticeId(),
  afterRowIds: [...rows.slice(-2).map(({ rowId }) => rowId), ...awaitedRowIds],
  notice,
});

/** Before the first message only the latest choice of a model counts. */
export const withModelChange = (
  notices: readonly TranscriptNotice[],
  added: TranscriptNotice,
): TranscriptNotice[] => [
  ...notices.filter(({ afterRowIds }) => afterRowIds.length + added.afterRowIds.length > 0),
  added,
];

const rowOf = ({ id, notice }: TranscriptNotice): NoticeTranscriptRow => ({
  type: 'notice',
  rowId: `${notice.kind}:${id}`,
  content: '',
  notice,
});

/** The rows with the notices at their places; what has lost its own stands at the present's end. */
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
    ...first.map(rowOf),
    ...rows.flatMap((row) => [
      row,
      ...notices.filter((notice) => places.get(notice) === row.rowId).map(rowOf),
    ]),
    ...lost.map(rowOf),
  ];
}

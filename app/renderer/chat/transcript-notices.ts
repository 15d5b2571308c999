import type { NoticeTranscriptRow, TranscriptRow } from '../conversation/rows/transcript-row';

/** Something that happened to the chat between two of its messages. */
export interface TranscriptNotice {
  id: string;
  /** The message that it follows; null before the first one. */
  afterMessageId: string | null;
  notice: NoticeTranscriptRow['notice'];
}

const newNoticeId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

const messageIdOf = (row: TranscriptRow | undefined): string | null =>
  row && row.type !== 'notice' ? row.messageId : null;

export const noticeAfter = (
  rows: readonly TranscriptRow[],
  notice: TranscriptNotice['notice'],
): TranscriptNotice => ({ id: newNoticeId(), afterMessageId: messageIdOf(rows.at(-1)), notice });

/** Before the first message only the latest choice of a model counts. */
export const withModelChange = (
  notices: readonly TranscriptNotice[],
  added: TranscriptNotice,
): TranscriptNotice[] => [
  ...notices.filter(({ afterMessageId }) => (afterMessageId ?? added.afterMessageId) !== null),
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
  const after = (messageId: string | null) =>
    notices.filter(({ afterMessageId }) => afterMessageId === messageId);
  const anchors = new Set(rows.map(messageIdOf));
  const lost = notices.filter(
    (notice) =>
      isPresent &&
      notice.afterMessageId !== null &&
      !anchors.has(notice.afterMessageId) &&
      isCompaction(notice),
  );
  return [
    ...after(null).map(rowOf),
    ...rows.flatMap((row) => {
      const messageId = messageIdOf(row);
      return messageId === null ? [row] : [row, ...after(messageId).map(rowOf)];
    }),
    ...lost.map(rowOf),
  ];
}

import { withoutMarks } from '../../../../base/common/without-marks';
import type { TranscriptRow } from '../rows/transcript-row';
import { placesOf, soughtText } from './sought-text';

/** A row that is not on the page is searched in what it is made of, without its markdown. */

/** What everybody sees of the row, and not what it shows only when asked. */
function textsOf(row: TranscriptRow): (string | undefined)[] {
  if (row.type === 'notice') return [];
  if (row.type === 'user') return [row.content, ...(row.attachmentFilenames ?? [])];
  const blocks = row.timelineBlocks ?? [];
  return [
    ...blocks.flatMap(({ kind, data }) => (kind === 'user_steer' ? [data?.content] : [])),
    row.answerText?.text,
    row.content,
    ...blocks.flatMap(({ data }) => (data?.file_diffs ?? []).map(({ path }) => path)),
    row.artifactMetadata?.title,
    row.assistantError?.message,
  ];
}

interface Source {
  text: string;
  bare: string;
}

/** An unchanged row keeps its identity, and so what was read of it. */
const sources = new WeakMap<TranscriptRow, Source>();

function sourceOf(row: TranscriptRow): Source {
  const known = sources.get(row);
  if (known) return known;
  const text = textsOf(row).filter(Boolean).join('\n').toLowerCase();
  const source = { text: text.replace(/\s+/g, ' '), bare: withoutMarks(text) };
  sources.set(row, source);
  return source;
}

export function countInRow(row: TranscriptRow, query: string): number {
  const sought = soughtText(query);
  if (!sought) return 0;
  const { text, bare } = sourceOf(row);
  const bareSought = withoutMarks(sought);
  return (bareSought.trim() ? placesOf(bare, bareSought) : placesOf(text, sought)).length;
}

import { removeMarkdownMarks } from '../../../../base/common/markdown-marks';
import type { TranscriptRow } from '../rows/transcript-row';
import { soughtPattern } from './sought-text';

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
  const text = textsOf(row).filter(Boolean).join('\n');
  const source = { text: text.replace(/\s+/g, ' '), bare: removeMarkdownMarks(text) };
  sources.set(row, source);
  return source;
}

/** Tells of each row how often it says the query. */
export function countInRows(query: string): (row: TranscriptRow) => number {
  const bareSought = soughtPattern(removeMarkdownMarks(query));
  const sought = bareSought ?? soughtPattern(query);
  return (row) => {
    const { text, bare } = sourceOf(row);
    return sought ? ((bareSought ? bare : text).match(sought)?.length ?? 0) : 0;
  };
}

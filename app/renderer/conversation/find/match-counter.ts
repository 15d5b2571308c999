import { removeMarkdownMarks } from '../../../../base/common/markdown-marks';
import type { TranscriptRow } from '../rows/transcript-row';
import { createQueryPattern } from './query-pattern';

/** Returns the texts of a row that are always visible, without those that the user has to expand. */
function listVisibleTexts(row: TranscriptRow): (string | undefined)[] {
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

/** The searchable text of each row. An unchanged row stays the same object, so its text is only prepared once. */
const sourceCache = new WeakMap<TranscriptRow, Source>();

function getSource(row: TranscriptRow): Source {
  const cachedSource = sourceCache.get(row);
  if (cachedSource) return cachedSource;
  const text = listVisibleTexts(row).filter(Boolean).join('\n');
  const source = { text: text.replace(/\s+/g, ' '), bare: removeMarkdownMarks(text) };
  sourceCache.set(row, source);
  return source;
}

/**
 * Returns a function that counts the matches in a row. It searches the row's data, so it also works for rows that
 * aren't rendered. Markdown marks are ignored.
 */
export function createMatchCounter(query: string): (row: TranscriptRow) => number {
  const patternWithoutMarkdown = createQueryPattern(removeMarkdownMarks(query));
  const pattern = patternWithoutMarkdown ?? createQueryPattern(query);
  return (row) => {
    const { text, bare } = getSource(row);
    return pattern ? ((patternWithoutMarkdown ? bare : text).match(pattern)?.length ?? 0) : 0;
  };
}

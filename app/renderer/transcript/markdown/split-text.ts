import { renumberListItems } from './renumber-list-items';
import { splitMarkdown } from './split-markdown';
import { splitTableByRows } from './split-table';

/** Rendering a text of this length at once would block the window. */
export const LONG_TEXT = 100_000;
/**
 * The length from which a single paragraph, list or table is split into several pieces. Only applies to texts of at
 * least `LONG_TEXT` characters.
 */
const LONG_BLOCK = 20_000;

export interface TextPiece {
  text: string;
  /** The column widths of a table, such as “40% 60%”. */
  columns?: string;
}

const ITEM = /^(?:[-*+]|\d+[.)])\s/;
const TOP_FENCE = /^(?:`{3}|~{3})/m;
const FENCE = /^(?:>|[^\S\n])*(?:`{3}|~{3})/m;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/;
const CODE_FENCE = '~'.repeat(20);
const PROSE = /^\p{L}/u;
const SENTENCE_END = /(?<=[.!?]) (?=\p{Lu})|(?<=[。！？])/gu;
const LONG_LINE = 1000;

/** Breaks a very long line at the ends of sentences. */
function breakLine(line: string): string {
  let start = 0;
  return line.replace(SENTENCE_END, (space, end: number) => {
    if (end - start <= LONG_LINE) return space;
    start = end + 1;
    return '\n';
  });
}

/** Puts a block that is still very long after splitting into a code block, because code is rendered faster. */
const asCode = (text: string) =>
  text.length < LONG_BLOCK || FENCE.test(text) || DEFINITION.test(text)
    ? text
    : `${CODE_FENCE}\n${text}\n${CODE_FENCE}\n`;

/**
 * Splits the content of a quotation or list item into pieces. Adds `lineStart` to each line, so that each piece is a
 * quotation or list item again.
 */
const splitInner = (text: string, lineStart: string): TextPiece[] =>
  splitMarkdown(text, false).map((piece) => ({
    text: asCode(piece).replace(/^(?=.|\n)/gm, lineStart),
  }));

/** Splits a list item after its first line. Returns null if the lines aren't a single item with indented content. */
function splitListItem(lines: readonly string[]): TextPiece[] | null {
  const itemIndex = lines.findIndex((line) => ITEM.test(line));
  const contentLines = lines.slice(itemIndex + 1);
  const isSingleItem =
    itemIndex >= 0 && contentLines.length > 0 && contentLines.every((line) => !/^\S/.test(line));
  if (!isSingleItem) return null;

  const content = contentLines.join('\n');
  const [indent] = /^ *(?=\S)/m.exec(content) ?? [''];
  const unindentedContent = content.replace(new RegExp(`^ {0,${indent.length}}`, 'gm'), '');
  const isNumbered = /^\d/.test(lines[itemIndex] ?? '');
  // Indents the content by the width of the item's marker, such as "1. " or "- ".
  const newIndent = isNumbered ? '   ' : '  ';
  return [
    // The text before the split: everything up to and including the first line of the list item.
    { text: `${lines.slice(0, itemIndex + 1).join('\n')}\n` },
    ...splitInner(unindentedContent, newIndent),
  ];
}

function splitBlock(block: string): TextPiece[] {
  if (TOP_FENCE.test(block)) return [{ text: block }];
  const lines = block.split('\n');
  const isQuotation = lines.every((line) => line.startsWith('>'));
  if (isQuotation) return splitInner(block.replace(/^> ?/gm, ''), '> ');

  const listItemPieces = splitListItem(lines);
  if (listItemPieces) return listItemPieces;
  if (FENCE.test(block)) return [{ text: block }];

  const text = PROSE.test(block) ? lines.map(breakLine).join('\n') : block;
  return splitTableByRows(lines) ?? splitInner(text, '');
}

/**
 * Splits a text into pieces that are rendered separately. In a very long text, single paragraphs, lists and tables are
 * split as well.
 */
export function splitMarkdownForRendering(text: string, isStreaming: boolean): TextPiece[] {
  if (text.length < LONG_TEXT) return splitMarkdown(text, isStreaming).map((text) => ({ text }));
  return splitMarkdown(renumberListItems(text), isStreaming)
    .flatMap((piece) => (piece.length < LONG_BLOCK ? piece : splitMarkdown(piece, isStreaming, 1)))
    .flatMap((piece) => {
      if (piece.length < LONG_BLOCK) return { text: piece };
      const block = piece.trimEnd();
      return [...splitBlock(block), { text: piece.slice(block.length) }];
    });
}

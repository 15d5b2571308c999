import { createCodeFenceFinder } from './normalize-markdown';

/**
 * The minimum length of the pieces into which a markdown text is split. Rendering shorter pieces separately would take
 * more time than it saves.
 */
const PIECE_LENGTH = 300;

/** Matches a line that may still belong to a list, although a blank line precedes it. */
const GOES_ON = /^(?:\s|[-*+•◦–—]\s|\d+[.)]\s)/;
/**
 * Long lists are split before these items. “1.” is excluded, because a list that uses “1.” for every item would restart
 * at each split.
 */
const NEXT_ITEM = /^(?:[-*+•]|(?!0*1[.)])\d{1,9}[.)])\s/;

/**
 * The length from which a paragraph is split. Rendering a longer paragraph at once, such as a log without a fence,
 * would block the window.
 */
const LONG_PARAGRAPH = 10_000;
const HEADING = /^ {0,3}#{1,6}\s/;
/** Matches a line that can't be part of a paragraph, such as a heading or a list item. */
const NO_PARAGRAPH = /^\s*(?:[#<=>]|[-*+•◦–—]\s|\d+[.)]\s|[-:|\s]+$)/;
/**
 * Matches a line that begins like ordinary text, not like markdown. A long paragraph can be split before such a line.
 */
const PLAIN_LINE = /^[\p{L}\p{N}({"'/$]/u;

/**
 * Splits a text between its blocks, so that each piece can be rendered separately. While the text grows, only its last
 * piece changes.
 */
export function splitMarkdown(
  text: string,
  isStreaming: boolean,
  minPieceLength = PIECE_LENGTH,
): string[] {
  const pieces: string[] = [];
  const fences = createCodeFenceFinder();
  let pieceStart = 0;
  /** The start of the current paragraph, or null outside of paragraphs. */
  let paragraphStart: number | null = null;
  let isAfterBlank = false;
  let isBlockStart = true;

  let lineStart = 0;
  while (lineStart < text.length) {
    const lineBreak = text.indexOf('\n', lineStart);
    if (lineBreak < 0 && isStreaming) break;
    const lineEnd = lineBreak < 0 ? text.length : lineBreak;
    const line = text.slice(lineStart, lineEnd);
    const isBlank = !line.trim();
    const isFenced = fences.isFenced(line);

    if (isFenced || NO_PARAGRAPH.test(line)) paragraphStart = null;
    else if (isBlockStart) paragraphStart = lineStart;

    const beginsBlock = isAfterBlank && !isBlank && !GOES_ON.test(line);
    const beginsListItem = !isFenced && NEXT_ITEM.test(line);
    const isInLongParagraph =
      paragraphStart !== null && lineStart - paragraphStart >= LONG_PARAGRAPH;
    const canSplit = beginsBlock || beginsListItem || (isInLongParagraph && PLAIN_LINE.test(line));
    if (canSplit && lineStart - pieceStart >= minPieceLength) {
      pieces.push(text.slice(pieceStart, lineStart));
      pieceStart = lineStart;
    }

    isAfterBlank = isBlank && !isFenced;
    isBlockStart = isAfterBlank || (!isFenced && HEADING.test(line));
    lineStart = lineEnd + 1;
  }
  return [...pieces, text.slice(pieceStart)];
}

/**
 * Returns whether a text was split within a paragraph or list, so that the next piece continues it. `textPiece`
 * is the part before the split.
 */
export const endsWithinParagraphOrList = (textPiece: string): boolean =>
  !/\n\s*\n$/.test(textPiece);

import { fenceFinder } from './normalize-markdown';

/** Shorter pieces cost more to draw than they save. */
const PIECE_LENGTH = 300;

/** Can belong to a list that began before the blank line. */
const GOES_ON = /^(?:\s|[-*+•◦–—]\s|\d+[.)]\s)/;
/** Lists are cut, too. One whose items are all the first stays whole: it is counted as it is drawn. */
const NEXT_ITEM = /^(?:[-*+•]|(?!0*1[.)])\d{1,9}[.)])\s/;

/** A paragraph of this length, such as a log without a fence, would hold up the window. */
const LONG_PARAGRAPH = 10_000;
const HEADING = /^ {0,3}#{1,6}\s/;
/** Ends a paragraph, or shows that it is none. */
const NO_PARAGRAPH = /^\s*(?:[#<=>]|[-*+•◦–—]\s|\d+[.)]\s|[-:|\s]+$)/;
/** Would mean the same at the beginning of a paragraph. */
const PLAIN_LINE = /^[\p{L}\p{N}({"'/$]/u;

/**
 * Cuts a text where its blocks are apart, so that each piece can be drawn by itself. While the text
 * grows, only its last piece changes.
 */
export function splitMarkdown(
  text: string,
  isGrowing: boolean,
  pieceLength = PIECE_LENGTH,
): string[] {
  const pieces: string[] = [];
  const fences = fenceFinder();
  let pieceStart = 0;
  let isAfterBlank = false;
  let isBlockStart = true;
  /** Where a paragraph began that goes on. */
  let paragraphStart: number | null = null;
  for (let start = 0; start < text.length; ) {
    const lineBreak = text.indexOf('\n', start);
    // Nobody knows yet what the line will be.
    if (lineBreak < 0 && isGrowing) break;
    const end = lineBreak < 0 ? text.length : lineBreak;
    const line = text.slice(start, end);
    const isBlank = !line.trim();
    const isFenced = fences.isFenced(line);
    const beginsBlock =
      (isAfterBlank && !isBlank && !GOES_ON.test(line)) || (!isFenced && NEXT_ITEM.test(line));
    if (isFenced || NO_PARAGRAPH.test(line)) paragraphStart = null;
    else if (isBlockStart) paragraphStart = start;
    const isInLongParagraph =
      paragraphStart !== null && start - paragraphStart >= LONG_PARAGRAPH && PLAIN_LINE.test(line);
    isAfterBlank = isBlank && !isFenced;
    isBlockStart = isAfterBlank || (!isFenced && HEADING.test(line));
    if ((beginsBlock || isInLongParagraph) && start - pieceStart >= pieceLength) {
      pieces.push(text.slice(pieceStart, start));
      pieceStart = start;
    }
    start = end + 1;
  }
  return [...pieces, text.slice(pieceStart)];
}

/** Whether the next piece begins within a paragraph or a list. */
export const isCutWithin = (piece: string): boolean => !/\n\s*\n$/.test(piece);

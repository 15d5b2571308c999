import { fenceFinder } from './normalize-markdown';

/** Shorter pieces cost more to draw than they save. */
const PIECE_LENGTH = 300;

const DEFINITION = /^ {0,3}\[[^\]]+\]:/;
/** Can belong to a list that began before the blank line. */
const GOES_ON = /^(?:\s|[-*+•◦–—]\s|\d+[.)]\s)/;
/** Lists are cut, too. One whose items are all the first stays whole: it is counted as it is drawn. */
const NEXT_ITEM = /^(?:[-*+•]|(?!0*1[.)])\d{1,9}[.)])\s/;

/**
 * Cuts a text where its blocks are apart, so that each piece can be drawn by itself. While the text
 * grows, only its last piece changes.
 */
export function splitMarkdown(text: string, isGrowing: boolean): string[] {
  const pieces: string[] = [];
  const fences = fenceFinder();
  let pieceStart = 0;
  let isAfterBlank = false;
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
    isAfterBlank = isBlank && !isFenced;
    if (!isFenced && !isGrowing && DEFINITION.test(line)) return [text];
    if (beginsBlock && start - pieceStart >= PIECE_LENGTH) {
      pieces.push(text.slice(pieceStart, start));
      pieceStart = start;
    }
    start = end + 1;
  }
  return [...pieces, text.slice(pieceStart)];
}

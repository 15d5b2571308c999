import { numberItems } from './number-items';
import { splitMarkdown } from './split-markdown';
import { splitTable } from './split-table';

/** A text of this length would hold up the window while it is drawn. */
export const LONG_TEXT = 100_000;
/** As part of it, so would a single block of this length. */
const LONG_BLOCK = 20_000;

export interface Piece {
  text: string;
  /** How wide they are, where a table is drawn in pieces. */
  columns?: string;
}

const ITEM = /^(?:[-*+]|\d+[.)])\s/;
const TOP_FENCE = /^(?:`{3}|~{3})/m;
const FENCE = /^(?:>|[^\S\n])*(?:`{3}|~{3})/m;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/;
const CODE_FENCE = '~'.repeat(20);
/** Data is no prose. */
const PROSE = /^\p{L}/u;
const SENTENCE_END = /(?<=[.!?]) (?=\p{Lu})|(?<=[。！？])/gu;
const LONG_LINE = 1000;

/** Breaks a line of very many sentences where one of them ends. */
function breakLine(line: string): string {
  let start = 0;
  return line.replace(SENTENCE_END, (space, end: number) => {
    if (end - start <= LONG_LINE) return space;
    start = end + 1;
    return '\n';
  });
}

/** Its source is shown, as the last resort. */
const asCode = (text: string) =>
  text.length < LONG_BLOCK || FENCE.test(text) || DEFINITION.test(text)
    ? text
    : `${CODE_FENCE}\n${text}\n${CODE_FENCE}\n`;

/** Each line of the pieces begins like those of the block in which they stand. */
const splitInner = (text: string, lineStart: string): Piece[] =>
  splitMarkdown(text, false).map((piece) => ({
    text: asCode(piece).replace(/^(?=.|\n)/gm, lineStart),
  }));

function splitBlock(block: string): Piece[] {
  if (TOP_FENCE.test(block)) return [{ text: block }];
  const lines = block.split('\n');
  if (lines.every((line) => line.startsWith('>'))) {
    return splitInner(block.replace(/^> ?/gm, ''), '> ');
  }
  const item = lines.findIndex((line) => ITEM.test(line));
  const below = lines.slice(item + 1);
  if (item >= 0 && below.length > 0 && below.every((line) => !/^\S/.test(line))) {
    const inner = below.join('\n');
    const [indent] = /^ *(?=\S)/m.exec(inner) ?? [''];
    const text = inner.replace(new RegExp(`^ {0,${indent.length}}`, 'gm'), '');
    const isNumbered = /^\d/.test(lines[item] ?? '');
    return [
      { text: `${lines.slice(0, item + 1).join('\n')}\n` },
      ...splitInner(text, isNumbered ? '   ' : '  '),
    ];
  }
  if (FENCE.test(block)) return [{ text: block }];
  const text = PROSE.test(block) ? lines.map(breakLine).join('\n') : block;
  return splitTable(lines) ?? splitInner(text, '');
}

/** Also cuts within very long blocks: their pieces look like one. */
export function splitText(text: string, isGrowing: boolean): Piece[] {
  if (text.length < LONG_TEXT) return splitMarkdown(text, isGrowing).map((text) => ({ text }));
  return splitMarkdown(numberItems(text), isGrowing)
    .flatMap((piece) => (piece.length < LONG_BLOCK ? piece : splitMarkdown(piece, isGrowing, 1)))
    .flatMap((piece) => {
      if (piece.length < LONG_BLOCK) return { text: piece };
      const block = piece.trimEnd();
      return [...splitBlock(block), { text: piece.slice(block.length) }];
    });
}

const LENGTH = 160;
const LEAD = 40;

export interface Snippet {
  snippet: string;
  /** Where the words stand, counted in code points. */
  highlights: { start: number; end: number }[];
}

/**
 * Finds words in capitals or not. It reads the text itself, not a lower-cased copy of another length, which
 * keeps the places right.
 */
export const patternOf = (words: string) =>
  new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'giu');

export const holds = (text: string, pattern: RegExp) => text.search(pattern) >= 0;

const codePoints = (text: string) => [...text].length;

/** The part of a message around the first place that holds the pattern, on one line. */
export function snippetAround(message: string, pattern: RegExp): Snippet {
  const text = message.replace(/\s+/gu, ' ').trim();
  const points = [...text];
  const first = codePoints(text.slice(0, Math.max(0, text.search(pattern))));
  const from = first > LENGTH - LEAD ? first - LEAD : 0;
  const cut = points.slice(from, from + LENGTH).join('');
  const before = from > 0 ? '…' : '';
  const after = from + LENGTH < points.length ? '…' : '';
  const highlights = [...cut.matchAll(pattern)].map((match) => {
    const start = codePoints(before) + codePoints(cut.slice(0, match.index));
    return { start, end: start + codePoints(match[0]) };
  });
  return { snippet: before + cut + after, highlights };
}

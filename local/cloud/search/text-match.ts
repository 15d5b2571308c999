import { MARKDOWN_MARK, removeMarkdownMarks } from '../../../base/common/markdown-marks';
import { markdownToPlainText } from '../../../base/common/markdown-to-plain-text';
import { containsMatch, createPhrasePattern } from '../../../base/common/search-pattern';

const LENGTH = 160;
const LEAD = 40;

export interface Snippet {
  snippet: string;
  /** Where the words stand, counted in code points. */
  highlights: { start: number; end: number }[];
}

const ANY_MARKS = `(?:${MARKDOWN_MARK.source})*`;
const BETWEEN_WORDS = `${ANY_MARKS}\\s(?:\\s|${MARKDOWN_MARK.source})*`;

/**
 * Finds words in all their forms, whatever marks of markdown and line ends stand between them.
 */
export function createMessagePattern(words: string): RegExp {
  // Who looks for marks alone means them.
  const sought = removeMarkdownMarks(words).trim() || words;
  const sources = sought.split(' ').map((word) => createPhrasePattern(word, ANY_MARKS));
  return new RegExp(sources.join(BETWEEN_WORDS), 'giu');
}

const codePoints = (text: string) => [...text].length;

/** Enough of a message to find both marks of a pair. */
const NEAR = 1000;

/** The part of a message around the first place that holds the pattern, on one line. */
export function createSnippet(message: string, pattern: RegExp): Snippet {
  const place = Math.max(0, message.search(pattern));
  const [start, end] = [Math.max(0, place - NEAR), place + NEAR];
  const near = message.slice(start, end);
  const words = markdownToPlainText(near);
  // An address behind a link's words can be what was found.
  const text = (containsMatch(words, pattern) ? words : near).replace(/\s+/gu, ' ').trim();
  const points = [...text];
  const first = codePoints(text.slice(0, Math.max(0, text.search(pattern))));
  const from = first > LENGTH - LEAD ? first - LEAD : 0;
  const cut = points.slice(from, from + LENGTH).join('');
  const before = from > 0 || start > 0 ? '…' : '';
  const after = from + LENGTH < points.length || end < message.length ? '…' : '';
  const highlights = [...cut.matchAll(pattern)].map((match) => {
    const start = codePoints(before) + codePoints(cut.slice(0, match.index));
    return { start, end: start + codePoints(match[0]) };
  });
  return { snippet: before + cut + after, highlights };
}

import { MARKDOWN_MARK, removeMarkdownMarks } from '../../../base/common/markdown-marks';
import { markdownToPlainText } from '../../../base/common/markdown-to-plain-text';
import { containsMatch, createPhrasePattern } from '../../../base/common/search-pattern';

const SNIPPET_LENGTH = 160;
const LENGTH_BEFORE_MATCH = 40;

export interface Snippet {
  snippet: string;
  /** The matches, with their positions counted in code points. */
  highlights: { start: number; end: number }[];
}

const ANY_MARKS = `(?:${MARKDOWN_MARK.source})*`;
const BETWEEN_WORDS = `${ANY_MARKS}\\s(?:\\s|${MARKDOWN_MARK.source})*`;

/**
 * Creates a pattern that finds words in any case and Unicode form, even with Markdown characters or line breaks between
 * them.
 */
export function createMessageSearchPattern(searchText: string): RegExp {
  // If the text consists only of Markdown characters, searches for exactly these.
  const sought = removeMarkdownMarks(searchText).trim() || searchText;
  const sources = sought.split(' ').map((word) => createPhrasePattern(word, ANY_MARKS));
  return new RegExp(sources.join(BETWEEN_WORDS), 'giu');
}

const countCodePoints = (text: string) => [...text].length;

/**
 * How many characters before and after a match are converted to plain text. Bold text, for example, is recognized only
 * if its start and its end are included.
 */
const EXAMINED_LENGTH = 1000;

/** Returns the part of a message around the first match, in a single line. */
export function createSnippet(message: string, pattern: RegExp): Snippet {
  const matchIndex = Math.max(0, message.search(pattern));
  const examinedStart = Math.max(0, matchIndex - EXAMINED_LENGTH);
  const examinedEnd = matchIndex + EXAMINED_LENGTH;
  const markdown = message.slice(examinedStart, examinedEnd);
  const plainText = markdownToPlainText(markdown);
  // If the match is in the address of a link, the plain text doesn't contain it, so the Markdown text is used.
  const multilineText = containsMatch(plainText, pattern) ? plainText : markdown;
  const text = multilineText.replace(/\s+/gu, ' ').trim();

  // Cuts the text between code points, so that no character is split.
  const codePoints = [...text];
  const matchStart = countCodePoints(text.slice(0, Math.max(0, text.search(pattern))));
  // Starts the snippet shortly before the match, because the search results only have room for about half of it.
  const snippetStart = Math.max(0, matchStart - LENGTH_BEFORE_MATCH);
  const snippetEnd = snippetStart + SNIPPET_LENGTH;
  const visibleText = codePoints.slice(snippetStart, snippetEnd).join('');
  const isCutBefore = examinedStart > 0 || snippetStart > 0;
  const isCutAfter = examinedEnd < message.length || snippetEnd < codePoints.length;
  const leadingEllipsis = isCutBefore ? '…' : '';
  const trailingEllipsis = isCutAfter ? '…' : '';

  const highlights = Array.from(visibleText.matchAll(pattern), (match) => {
    const start = countCodePoints(leadingEllipsis + visibleText.slice(0, match.index));
    return { start, end: start + countCodePoints(match[0]) };
  });
  return { snippet: leadingEllipsis + visibleText + trailingEllipsis, highlights };
}

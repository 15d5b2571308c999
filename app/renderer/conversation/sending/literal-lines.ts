import { LITERAL_MARK } from '../../../../base/common/sent-text';

/**
 * "# 1 priority" or "2**3 and 4**5" may be meant as they stand. While their prompt is being written, a
 * character that no text holds and no font shows stands before what would be read as markdown, so that
 * it comes back as it was typed. Nobody else sees that character.
 */

const BLOCK_START = /^(?:#{1,6} |>(?: |$)|(?:-|\d{1,9}\.) )/;

export const withLiteralStart = (line: string): string =>
  BLOCK_START.test(line) ? LITERAL_MARK + line : line;

/** What stands at an end of the text may meet a mark. */
const INLINE_MARKS = /`|(?<!\s)\*|\*(?!\s)|~(?=~|$)|\\$|(?<=https?):(?=\/\/)/gi;

export function withLiteralMarks(text: string): string {
  const marked = text.replace(INLINE_MARKS, `${LITERAL_MARK}$&`);
  return text.includes('](') ? marked.replaceAll('[', `${LITERAL_MARK}[`) : marked;
}

export const withoutLiteralStarts = (text: string): string => text.replaceAll(LITERAL_MARK, '');

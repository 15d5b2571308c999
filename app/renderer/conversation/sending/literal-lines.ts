import { LITERAL_MARK } from '../../../../base/common/sent-text';

const BLOCK_START = /^(?:#{1,6} |>(?: |$)|(?:-|\d{1,9}\.) )/;

/**
 * Marks a line that would otherwise begin a markdown block, such as "# 1 priority", so that the draft keeps it as it
 * was typed. The mark is an invisible character, which is removed before the prompt is sent.
 */
export const withLiteralStart = (line: string): string =>
  BLOCK_START.test(line) ? LITERAL_MARK + line : line;

/** Characters that could be read as markdown. Some only matter at the end of the text, where markdown may follow. */
const INLINE_MARKS = /`|(?<!\s)\*|\*(?!\s)|~(?=~|$)|\\$|(?<=https?):(?=\/\/)/gi;

/** Marks characters within a line that would otherwise be read as markdown. */
export function withLiteralMarks(text: string): string {
  const marked = text.replace(INLINE_MARKS, `${LITERAL_MARK}$&`);
  return text.includes('](') ? marked.replaceAll('[', `${LITERAL_MARK}[`) : marked;
}

export const withoutLiteralStarts = (text: string): string => text.replaceAll(LITERAL_MARK, '');

import { LITERAL_MARK } from '../../../../base/common/sent-prompt-text';

const BLOCK_START = /^(?:#{1,6} |>(?: |$)|(?:-|\d{1,9}\.) )/;

/**
 * Adds an invisible character to a line such as "# 1 priority", so that the editor doesn't interpret the line as
 * markdown. The character is removed before the prompt is sent.
 */
export const escapeMarkdownLineStart = (line: string): string =>
  BLOCK_START.test(line) ? LITERAL_MARK + line : line;

/** Matches characters that the editor could read as markdown. */
const INLINE_MARKS = /`|(?<!\s)\*|\*(?!\s)|~(?=~|$)|\\$|(?<=https?):(?=\/\/)/gi;

/** Adds an invisible character before characters such as `*`, so that the editor doesn't interpret them as markdown. */
export function escapeInlineMarkdown(text: string): string {
  const marked = text.replace(INLINE_MARKS, `${LITERAL_MARK}$&`);
  return text.includes('](') ? marked.replaceAll('[', `${LITERAL_MARK}[`) : marked;
}

export const removeMarkdownEscapes = (text: string): string => text.replaceAll(LITERAL_MARK, '');

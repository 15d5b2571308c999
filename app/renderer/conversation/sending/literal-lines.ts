/**
 * A line such as "# 1 priority" or ">500 ms" may be meant as it stands. While its prompt is being
 * written, a character that no text holds and no font shows stands before it, so that it comes back
 * as a line when the prompt is read again. Nobody else sees that character.
 */
const LITERAL_LINE = '\u2065';

const BLOCK_START =
  /^(?: {4}|\t| {0,3}(?:#{1,6}(?:\s|$)|>|`{3}|~{3}|(?:[*+-]|\d{1,9}[.)])(?:\s|$)|([-*_=])(?: *\1)* *$))/;

export const withLiteralStart = (line: string): string =>
  line.trim() && BLOCK_START.test(line) ? LITERAL_LINE + line : line;

export const withoutLiteralStarts = (text: string): string => text.replaceAll(LITERAL_LINE, '');

import { makePillPreview } from './pill-preview';

export const MAX_COMMENT_CHARS = 2000;

const SEPARATOR = '\n\nSelected text:\n';
const HEADER = /^User-authored comment \((?<length>[1-9]\d{0,3}) characters\):\n/;

/**
 * Combines a quoted passage with the user's comment. The text also contains the comment's length, so that the two can
 * be separated again.
 */
export function frameSelectedTextComment(comment: string, text: string): string {
  const lines = comment.replace(/\r\n?/g, '\n');
  return lines
    ? `User-authored comment (${lines.length} characters):\n${lines}${SEPARATOR}${text}`
    : text;
}

interface FramedText {
  text: string;
  comment: string;
  preview: string;
  originalCharCount: number;
  truncated: boolean;
}

/** Separates the user's comment from the quoted passage, if `frameSelectedTextComment` has combined them. */
export function splitSelectedTextComment(framed: FramedText): FramedText {
  if (framed.comment) return framed;
  const header = HEADER.exec(framed.text);
  if (!header) return framed;
  const commentStart = header[0].length;
  const commentLength = Number(header.groups?.length);
  const commentEnd = commentStart + commentLength;
  const hasComment =
    commentLength <= MAX_COMMENT_CHARS && framed.text.startsWith(SEPARATOR, commentEnd);
  if (!hasComment) return framed;

  const textStart = commentEnd + SEPARATOR.length;
  const text = framed.text.slice(textStart);
  return {
    text,
    comment: framed.text.slice(commentStart, commentEnd),
    preview: makePillPreview(text),
    truncated: framed.truncated || framed.originalCharCount > framed.text.length,
    originalCharCount: Math.max(text.length, framed.originalCharCount - textStart),
  };
}

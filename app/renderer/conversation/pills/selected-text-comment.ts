import { makePillPreview } from './pill-preview';

export const MAX_COMMENT_CHARS = 2000;

const SEPARATOR = '\n\nSelected text:\n';
const HEADER = /^User-authored comment \(([1-9]\d{0,3}) characters\):\n/;

/**
 * Adds the user's comment to a quoted passage. The text also contains the comment's length, which is needed to separate
 * the two again.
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

/** Separates a quoted passage from its comment. A text without such a comment stays unchanged. */
export function splitSelectedTextComment(framed: FramedText): FramedText {
  if (framed.comment) return framed;
  const [header, count] = HEADER.exec(framed.text) ?? [];
  if (!header || Number(count) > MAX_COMMENT_CHARS) return framed;
  const end = header.length + Number(count);
  if (!framed.text.startsWith(SEPARATOR, end)) return framed;
  const frameLength = end + SEPARATOR.length;
  const text = framed.text.slice(frameLength);
  return {
    text,
    comment: framed.text.slice(header.length, end),
    preview: makePillPreview(text),
    truncated: framed.truncated || framed.originalCharCount > framed.text.length,
    originalCharCount: Math.max(text.length, framed.originalCharCount - frameLength),
  };
}

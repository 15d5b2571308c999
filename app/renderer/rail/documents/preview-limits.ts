const MAX_MARKDOWN_LENGTH = 128 * 1024;
const MAX_MARKDOWN_LINES = 5000;
const MAX_MARKUP = 10_000;
const MAX_TEXT_BYTES = 1024 * 1024;
const SAMPLE_BYTES = 8000;

const LINE_BREAK = /\r\n|\r|\n/g;
const MARKUP = /[!#&*:<>@[\]\\_`|~]/g;

function hasMoreThan(text: string, pattern: RegExp, limit: number): boolean {
  let count = 0;
  for (const _ of text.matchAll(pattern)) {
    count++;
    if (count > limit) return true;
  }
  return false;
}

/** Returns the reason why showing a Markdown document would block the window, or null if it can be shown. */
export function markdownPreviewLimit(text: string): string | null {
  if (text.length > MAX_MARKDOWN_LENGTH) {
    return 'This Markdown document is too large to preview safely.';
  }
  const isComplex =
    hasMoreThan(text, LINE_BREAK, MAX_MARKDOWN_LINES - 1) || hasMoreThan(text, MARKUP, MAX_MARKUP);
  return isComplex ? 'This Markdown document is too complex to preview safely.' : null;
}

/** Returns an error message if the file can't be shown as text. The message is empty for binary files. */
export function findTextPreviewProblem(kind: string, bytes: Uint8Array): string | null {
  if (bytes.subarray(0, SAMPLE_BYTES).includes(0)) return '';
  return bytes.byteLength > MAX_TEXT_BYTES
    ? `This ${kind} file is too large to preview safely.`
    : null;
}

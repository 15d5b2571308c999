import { truncateText } from '../../../../base/common/truncate-text';

const PREVIEW_CHARS = 140;

/** One line that says what a longer text is about. */
export function makePillPreview(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length <= PREVIEW_CHARS
    ? line
    : `${truncateText(line, PREVIEW_CHARS - 1).trimEnd()}…`;
}

/** What a longer text is about, in its own lines. */
export const contextPillPreview = (text: string): string =>
  text.length <= PREVIEW_CHARS ? text : `${truncateText(text, PREVIEW_CHARS - 1)}…`;

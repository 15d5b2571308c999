import { truncateText } from '../../../../base/common/truncate-text';

const PREVIEW_CHARS = 140;

/** Shortens a text to a preview in one line. */
export function makePillPreview(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length <= PREVIEW_CHARS
    ? line
    : `${truncateText(line, PREVIEW_CHARS - 1).trimEnd()}…`;
}

/** Shortens a text to a preview that keeps its line breaks. */
export const contextPillPreview = (text: string): string =>
  text.length <= PREVIEW_CHARS ? text : `${truncateText(text, PREVIEW_CHARS - 1)}…`;

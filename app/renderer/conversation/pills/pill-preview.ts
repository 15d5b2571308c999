const PREVIEW_CHARS = 140;

/** One line that says what a longer text is about. */
export function makePillPreview(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length <= PREVIEW_CHARS ? line : `${line.slice(0, PREVIEW_CHARS - 1).trimEnd()}…`;
}

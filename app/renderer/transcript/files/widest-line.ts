const WIDE = /[^\0-\u02ff]|\t/g;

/** In characters of the code's font, in which letters of many scripts are two wide. */
export function widestLine(content: string): number {
  const widthOf =
    content.search(WIDE) >= 0
      ? (line: string) => line.length + (line.match(WIDE)?.length ?? 0)
      : (line: string) => line.length;
  return content.split('\n').reduce((widest, line) => Math.max(widest, widthOf(line)), 0);
}

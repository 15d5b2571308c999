const WIDE = /[^\0-\u02ff]|\t/g;

/**
 * Returns the width of the longest line in characters. Tabs count as two, and so do letters of most writing systems
 * other than Latin.
 */
export function measureLongestLine(content: string): number {
  const widthOf =
    content.search(WIDE) >= 0
      ? (line: string) => line.length + (line.match(WIDE)?.length ?? 0)
      : (line: string) => line.length;
  return content.split('\n').reduce((widest, line) => Math.max(widest, widthOf(line)), 0);
}

const WIDE = /[^\0-\u02ff]|\t/g;

/**
 * Returns the width of the longest line in characters. Tabs, and letters of most scripts other than Latin, count as
 * two.
 */
export function measureLongestLine(content: string): number {
  const widthOf =
    content.search(WIDE) >= 0
      ? (line: string) => line.length + (line.match(WIDE)?.length ?? 0)
      : (line: string) => line.length;
  return content.split('\n').reduce((widest, line) => Math.max(widest, widthOf(line)), 0);
}

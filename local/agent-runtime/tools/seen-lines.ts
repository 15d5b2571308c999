/** The first and the last line number of a range, counted from 1. */
export type LineRange = readonly [first: number, last: number];

export const ALL_LINES: readonly LineRange[] = [[1, Number.POSITIVE_INFINITY]];

/** Sorts ranges of lines, and joins those that overlap or touch each other. */
export function joinLineRanges(ranges: readonly LineRange[]): LineRange[] {
  const joined: LineRange[] = [];
  const nonEmptyRanges = ranges.filter(([first, last]) => first <= last);
  for (const [first, last] of nonEmptyRanges.toSorted((a, b) => a[0] - b[0])) {
    const previous = joined.at(-1);
    if (previous && first <= previous[1] + 1) {
      joined[joined.length - 1] = [previous[0], Math.max(previous[1], last)];
    } else {
      joined.push([first, last]);
    }
  }
  return joined;
}

/**
 * Returns the parts of a range that the agent hasn't seen. The ranges in `seenLines` must be sorted and must not touch
 * each other.
 */
export function findUnseenLines(
  seenLines: readonly LineRange[],
  [first, last]: LineRange,
): LineRange[] {
  const missing: LineRange[] = [];
  let nextLine = first;
  for (const [from, to] of seenLines) {
    if (from > nextLine && nextLine <= last) missing.push([nextLine, Math.min(from - 1, last)]);
    nextLine = Math.max(nextLine, to + 1);
  }
  return nextLine <= last ? [...missing, [nextLine, last]] : missing;
}

/**
 * Returns the ranges of lines that an agent knows after it has replaced a range with new lines. The new lines count as
 * known only if the agent had read all lines that it replaced.
 */
export function adjustSeenLinesAfterEdit(
  linesSeenByAgent: readonly LineRange[],
  replacedLines: LineRange,
  newLineCount: number,
): LineRange[] {
  const [first, last] = replacedLines;
  const shift = newLineCount - (last - first + 1);
  // Removes the replaced lines and everything after them from each range. If nothing remains of a range, its end is
  // before its start, and `joinLineRanges` removes it.
  const seenBefore = linesSeenByAgent.map(
    ([from, to]): LineRange => [from, Math.min(to, first - 1)],
  );
  const seenAfter = linesSeenByAgent.map(
    ([from, to]): LineRange => [Math.max(from, last + 1) + shift, to + shift],
  );
  const knewReplacedLines = findUnseenLines(linesSeenByAgent, replacedLines).length === 0;
  const newLines: LineRange[] = knewReplacedLines ? [[first, first + newLineCount - 1]] : [];
  return joinLineRanges([...seenBefore, ...newLines, ...seenAfter]);
}

/** The first and the last of some lines, counted from 1. */
export type LineRange = readonly [first: number, last: number];

export const ALL_LINES: readonly LineRange[] = [[1, Number.POSITIVE_INFINITY]];

/** In their order, with those that meet as one. */
export function joinLineRanges(parts: readonly LineRange[]): LineRange[] {
  const joined: LineRange[] = [];
  const real = parts.filter(([first, last]) => first <= last);
  for (const [first, last] of real.toSorted(([a], [b]) => a - b)) {
    const before = joined.at(-1);
    if (before && first <= before[1] + 1)
      joined.splice(-1, 1, [before[0], Math.max(before[1], last)]);
    else joined.push([first, last]);
  }
  return joined;
}

/** What of the given lines nobody has seen; the seen ones are joined. */
export function findUnseenLines(seen: readonly LineRange[], [first, last]: LineRange): LineRange[] {
  const missing: LineRange[] = [];
  let next = first;
  for (const [from, to] of seen) {
    if (from > next && next <= last) missing.push([next, Math.min(from - 1, last)]);
    next = Math.max(next, to + 1);
  }
  return next <= last ? [...missing, [next, last]] : missing;
}

/** The same lines after so many others have taken the place of some; these are known if those were. */
export function updateSeenLines(seen: readonly LineRange[], replaced: LineRange, count: number): LineRange[] {
  const [first, last] = replaced;
  const shift = count - (last - first + 1);
  return joinLineRanges([
    ...seen.map(([from, to]): LineRange => [from, Math.min(to, first - 1)]),
    ...(findUnseenLines(seen, replaced).length === 0 ? [[first, first + count - 1] as const] : []),
    ...seen.map(([from, to]): LineRange => [Math.max(from, last + 1) + shift, to + shift]),
  ]);
}

import { findTextRanges } from './find-text-ranges';
import type { FindableRows } from './find-viewport';

export interface FoundRow {
  key: string;
  count: number;
  /** Null while the row is not on the page: then the count is what its source says. */
  ranges: Range[] | null;
}

/** How much of the chat was there to be searched. */
export type Reading = 'under way' | 'done' | 'failed';

export interface Found {
  text: string;
  reading: Reading;
  rows: FoundRow[];
  /** The place of the current match among all of them. */
  current: number;
}

export const NOTHING_FOUND: Found = { text: '', reading: 'done', rows: [], current: 0 };

export const countOf = ({ rows }: Pick<Found, 'rows'>) =>
  rows.reduce((sum, { count }) => sum + count, 0);

export const rangesOf = ({ rows }: Found) => rows.flatMap(({ ranges }) => ranges ?? []);

function placeOf({ rows, current }: Found): { row: FoundRow; nth: number } | null {
  let first = 0;
  for (const row of rows) {
    if (current < first + row.count) return { row, nth: current - first };
    first += row.count;
  }
  return null;
}

/** The match itself, or the row that has to be drawn to show it. */
export function currentMatch(found: Found): Range | { rowKey: string } | null {
  const place = placeOf(found);
  return place && (place.row.ranges?.[place.nth] ?? { rowKey: place.row.key });
}

export function stepFrom(found: Found, by: 1 | -1): Found {
  const count = countOf(found);
  return { ...found, current: count > 0 ? (found.current + by + count) % count : 0 };
}

/** Searches the rows, each on the page if it is there. What was seen of a row is not forgotten. */
export function findInRows(rows: FindableRows, text: string, before?: Found): FoundRow[] {
  const known = new Map(before?.rows.map(({ key, count }) => [key, count]));
  return rows.search(text).flatMap(({ key, count, element }) => {
    const drawn = element ? findTextRanges(element, text) : null;
    const first = drawn?.[0]?.startContainer;
    // The beginning of a long answer comes bit by bit, and has its place only then.
    const drawing = element?.querySelector('[data-drawing]');
    const isToCome = drawing && (!first || drawing.contains(first));
    const ranges = isToCome ? null : drawn;
    const row = { key, ranges, count: ranges?.length ?? known.get(key) ?? count };
    return row.count > 0 || known.has(key) ? [row] : [];
  });
}

/**
 * Other rows are on the page now: the same match stays the current one. A row that turns out not to
 * say it hands over to the next match in the direction in which the user goes.
 */
export function findAgain(found: Found, rows: FoundRow[], direction: 1 | -1): Found {
  const place = placeOf(found);
  const index = rows.findIndex(({ key }) => key === place?.row.key);
  const row = rows[index];
  if (!place || !row) return { ...found, rows, current: 0 };
  const first = countOf({ rows: rows.slice(0, index) });
  const count = countOf({ rows });
  const nth = row.count > 0 ? Math.min(place.nth, row.count - 1) : direction === 1 ? 0 : -1;
  return { ...found, rows, current: count > 0 ? (first + nth + count) % count : 0 };
}

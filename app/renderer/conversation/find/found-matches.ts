import { findTextRanges } from './find-text-ranges';
import type { FindableRows } from './find-viewport';

export interface FoundRow {
  key: string;
  count: number;
  /** The matches on the page, or null while the row isn't there. `count` is then based on the row's data. */
  ranges: Range[] | null;
}

/** Whether the whole chat has been loaded for the search. */
export type Reading = 'under way' | 'done' | 'failed';

export interface Found {
  text: string;
  reading: Reading;
  rows: FoundRow[];
  /** The index of the current match among all matches. */
  current: number;
}

export const NOTHING_FOUND: Found = { text: '', reading: 'done', rows: [], current: 0 };

export const countOf = ({ rows }: Pick<Found, 'rows'>) =>
  rows.reduce((sum, { count }) => sum + count, 0);

export const rangesOf = ({ rows }: Found) => rows.flatMap(({ ranges }) => ranges ?? []);

function findPosition({ rows, current }: Found): { row: FoundRow; nth: number } | null {
  let first = 0;
  for (const row of rows) {
    if (current < first + row.count) return { row, nth: current - first };
    first += row.count;
  }
  return null;
}

/** Returns the current match, or the key of its row if that has to be rendered first. */
export function currentMatch(found: Found): Range | { rowKey: string } | null {
  const place = findPosition(found);
  return place && (place.row.ranges?.[place.nth] ?? { rowKey: place.row.key });
}

export function stepFrom(found: Found, by: 1 | -1): Found {
  const count = countOf(found);
  return { ...found, current: count > 0 ? (found.current + by + count) % count : 0 };
}

/**
 * Searches all rows. If a row is rendered, this searches its element, otherwise its data. Rows from `before` that are
 * no longer rendered keep their number of matches.
 */
export function findInRows(rows: FindableRows, text: string, before?: Found): FoundRow[] {
  const known = new Map(before?.rows.map(({ key, count }) => [key, count]));
  return rows.search(text).flatMap(({ key, count, element }) => {
    const rendered = element ? findTextRanges(element, text) : null;
    const first = rendered?.[0]?.startContainer;
    // A long answer is rendered in steps. Its matches are only known once that has finished.
    const drawing = element?.querySelector('[data-drawing]');
    const isIncomplete = drawing && (!first || drawing.contains(first));
    const ranges = isIncomplete ? null : rendered;
    const row = { key, ranges, count: ranges?.length ?? known.get(key) ?? count };
    return row.count > 0 || known.has(key) ? [row] : [];
  });
}

/**
 * Updates the matches after other rows were rendered. The same match stays the current one. If its row turns out to
 * have none, the next match in the search direction becomes current.
 */
export function findAgain(found: Found, rows: FoundRow[], direction: 1 | -1): Found {
  const place = findPosition(found);
  const index = rows.findIndex(({ key }) => key === place?.row.key);
  const row = rows[index];
  if (!place || !row) return { ...found, rows, current: 0 };
  const first = countOf({ rows: rows.slice(0, index) });
  const count = countOf({ rows });
  const nth = row.count > 0 ? Math.min(place.nth, row.count - 1) : direction === 1 ? 0 : -1;
  return { ...found, rows, current: count > 0 ? (first + nth + count) % count : 0 };
}

import { findTextRanges } from './find-text-ranges';
import type { FindableRows } from './find-viewport';

export interface FoundRow {
  key: string;
  count: number;
  /** The matches in the rendered row, or null if the row isn't rendered. `count` then comes from the row's data. */
  ranges: Range[] | null;
}

/** The progress of loading the whole chat, which is necessary to search all of it. */
export type ChatLoadingStatus = 'under way' | 'done' | 'failed';

export interface SearchResult {
  text: string;
  reading: ChatLoadingStatus;
  rows: FoundRow[];
  /** The index of the current match among all matches. */
  current: number;
}

export const NOTHING_FOUND: SearchResult = { text: '', reading: 'done', rows: [], current: 0 };

export const countMatches = ({ rows }: Pick<SearchResult, 'rows'>) =>
  rows.reduce((sum, { count }) => sum + count, 0);

export const listMatchRanges = ({ rows }: SearchResult) =>
  rows.flatMap(({ ranges }) => ranges ?? []);

function findPosition({ rows, current }: SearchResult): { row: FoundRow; nth: number } | null {
  let first = 0;
  for (const row of rows) {
    if (current < first + row.count) return { row, nth: current - first };
    first += row.count;
  }
  return null;
}

/** Returns the current match. If its row isn't rendered yet, returns the key of the row. */
export function getCurrentMatch(result: SearchResult): Range | { rowKey: string } | null {
  const position = findPosition(result);
  return position && (position.row.ranges?.[position.nth] ?? { rowKey: position.row.key });
}

export function selectAdjacentMatch(result: SearchResult, direction: 1 | -1): SearchResult {
  const count = countMatches(result);
  return { ...result, current: count > 0 ? (result.current + direction + count) % count : 0 };
}

/**
 * Finds the rows that contain the text. Searches the elements of rendered rows, and the data of all others. Rows that
 * were rendered during the `previous` search keep the more exact number from then.
 */
export function findMatchingRows(
  rows: FindableRows,
  text: string,
  previous?: SearchResult,
): FoundRow[] {
  const previousCounts = new Map(previous?.rows.map(({ key, count }) => [key, count]));
  return rows.search(text).flatMap(({ key, count, element }) => {
    const rendered = element ? findTextRanges(element, text) : null;
    const first = rendered?.[0]?.startContainer;
    // The matches in a long answer are only complete after all of it has been rendered, which takes several steps.
    const drawing = element?.querySelector('[data-drawing]');
    const isIncomplete = drawing && (!first || drawing.contains(first));
    const ranges = isIncomplete ? null : rendered;
    const row = { key, ranges, count: ranges?.length ?? previousCounts.get(key) ?? count };
    return row.count > 0 || previousCounts.has(key) ? [row] : [];
  });
}

/**
 * Updates the matches after other rows were rendered, and keeps the current match. If the row of the current match
 * contains no match after all, the next match in the given direction becomes the current one.
 */
export function updateMatches(
  result: SearchResult,
  rows: FoundRow[],
  direction: 1 | -1,
): SearchResult {
  const position = findPosition(result);
  const index = rows.findIndex(({ key }) => key === position?.row.key);
  const row = rows[index];
  if (!position || !row) return { ...result, rows, current: 0 };
  const first = countMatches({ rows: rows.slice(0, index) });
  const count = countMatches({ rows });
  const nth = row.count > 0 ? Math.min(position.nth, row.count - 1) : direction === 1 ? 0 : -1;
  return { ...result, rows, current: count > 0 ? (first + nth + count) % count : 0 };
}

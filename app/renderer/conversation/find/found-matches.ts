import { findTextRanges } from './find-text-ranges';
import type { FindableRows } from './find-viewport';

export interface FoundRow {
  key: string;
  count: number;
  /**
   * The matches in the row's element, or null if the row isn't rendered. In that case, `count` is the number of matches
   * in the row's data.
   */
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
export function getCurrentMatchToReveal(
  searchResult: SearchResult,
): Range | { rowKey: string } | null {
  const position = findPosition(searchResult);
  return position && (position.row.ranges?.[position.nth] ?? { rowKey: position.row.key });
}

export function selectAdjacentMatch(result: SearchResult, direction: 1 | -1): SearchResult {
  const count = countMatches(result);
  return { ...result, current: count > 0 ? (result.current + direction + count) % count : 0 };
}

/**
 * Returns the matches in a rendered row. Returns null if the row isn't complete yet, because some matches could be
 * missing.
 */
function findRangesInRow(element: Element, text: string): Range[] | null {
  const ranges = findTextRanges(element, text);
  const firstMatch = ranges[0]?.startContainer;
  // Long answers are rendered in steps. Until all steps are done, the beginning of the answer has the attribute
  // `data-drawing`.
  const incompleteBeginning = element.querySelector('[data-drawing]');
  const isIncomplete =
    incompleteBeginning && (!firstMatch || incompleteBeginning.contains(firstMatch));
  return isIncomplete ? null : ranges;
}

/** Finds the rows that contain the text. Searches the elements of rendered rows, and the data of all other rows. */
export function findMatchingRows(
  rows: FindableRows,
  text: string,
  previous?: SearchResult,
): FoundRow[] {
  const previousCounts = new Map(previous?.rows.map(({ key, count }) => [key, count]));
  return rows.search(text).flatMap(({ key, count: countInData, element }) => {
    const ranges = element ? findRangesInRow(element, text) : null;
    const previousCount = previousCounts.get(key);
    const count = ranges?.length ?? previousCount ?? countInData;
    return count > 0 || previousCount !== undefined ? [{ key, ranges, count }] : [];
  });
}

/** Updates the search result after more rows were rendered. The current match stays selected if it still exists. */
export function updateMatches(
  result: SearchResult,
  rows: FoundRow[],
  searchDirection: 1 | -1,
): SearchResult {
  const position = findPosition(result);
  const rowIndex = rows.findIndex(({ key }) => key === position?.row.key);
  const row = rows[rowIndex];
  const total = countMatches({ rows });
  if (!position || !row || total === 0) return { ...result, rows, current: 0 };

  const matchCountBeforeRow = countMatches({ rows: rows.slice(0, rowIndex) });
  if (row.count > 0) {
    const current = matchCountBeforeRow + Math.min(position.nth, row.count - 1);
    return { ...result, rows, current };
  }
  // The row of the current match no longer contains any matches, so select the nearest match in the search direction.
  const nextMatch = searchDirection === 1 ? matchCountBeforeRow : matchCountBeforeRow - 1;
  return { ...result, rows, current: (nextMatch + total) % total };
}

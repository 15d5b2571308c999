import {
  type PausableWork,
  runWithoutPausing,
  splitIntoChunks,
} from '../../../../base/common/pausable-work';
import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';

export type DiffViewMode = 'unified' | 'split';

/** In the split view, null fills the gap next to an added or removed line. */
export type DiffRow = DiffHunk | HunkLine | null;

/** A single column for the unified view, or two columns of equal length with the lines before and after the change. */
export type DiffColumns = readonly (readonly DiffRow[])[];

export const isHunk = (row: DiffRow): row is DiffHunk => row !== null && 'lines' in row;

/**
 * Returns a function that adds lines to the two columns. It puts added lines next to the removed lines that they
 * replace.
 */
function pairSplitLines(before: DiffRow[], after: DiffRow[]) {
  // The first row with a removed line that has no added line next to it yet, or `before.length` if there is none.
  let firstUnpairedRow = before.length;
  let previousKind: HunkLine['kind'] | undefined;
  return (lines: readonly HunkLine[]): void => {
    for (const line of lines) {
      const { kind } = line;
      const replacesRemovedLine = kind === 'add' && firstUnpairedRow < before.length;
      if (replacesRemovedLine) {
        after[firstUnpairedRow] = line;
        firstUnpairedRow++;
      } else {
        // A removed line after an added one starts a new change, so lines added from here on must not be paired with
        // earlier removed lines.
        if (previousKind === 'add') firstUnpairedRow = before.length;
        before.push(kind === 'add' ? null : line);
        after.push(kind === 'remove' ? null : line);
        if (kind !== 'remove') firstUnpairedRow = before.length;
      }
      previousKind = kind;
    }
  };
}

function* createColumns(
  hunks: readonly DiffHunk[],
  viewMode: DiffViewMode,
): PausableWork<DiffColumns> {
  const isSplit = viewMode === 'split';
  const before: DiffRow[] = [];
  const after: DiffRow[] = [];
  for (const hunk of hunks) {
    before.push(hunk);
    if (isSplit) after.push({ ...hunk, header: '' });
    const add = isSplit
      ? pairSplitLines(before, after)
      : (lines: readonly HunkLine[]) => before.push(...lines);
    for (const lines of splitIntoChunks(hunk.lines)) {
      add(lines);
      yield;
    }
  }
  return isSplit ? [before, after] : [before];
}

export const buildDiffColumns = (hunks: readonly DiffHunk[], viewMode: DiffViewMode): DiffColumns =>
  runWithoutPausing(createColumns(hunks, viewMode));

const columnsCache = new WeakMap<readonly DiffHunk[], Partial<Record<DiffViewMode, DiffColumns>>>();

/** Returns the columns of a diff. They are cached as long as the hunks exist. */
export function getCachedDiffColumns(
  hunks: readonly DiffHunk[],
  viewMode: DiffViewMode,
): DiffColumns {
  const columns = columnsCache.get(hunks) ?? {};
  columnsCache.set(hunks, columns);
  columns[viewMode] ??= buildDiffColumns(hunks, viewMode);
  return columns[viewMode];
}

const LONG_FILE = 10_000;

/**
 * Prepares the columns of a long file before it is shown, with pauses. Otherwise, the page would freeze when the file
 * is opened.
 */
export function* prepareLongFileColumns(hunks: readonly DiffHunk[]): PausableWork<void> {
  if (hunks.reduce((sum, { lines }) => sum + lines.length, 0) < LONG_FILE) return;
  const unified = yield* createColumns(hunks, 'unified');
  columnsCache.set(hunks, { unified, split: yield* createColumns(hunks, 'split') });
}

const rowAt = ([first, second]: DiffColumns, row: number): DiffRow =>
  first?.[row] ?? second?.[row] ?? null;

/**
 * Returns whether two rows have the same content. All hunk headers count as equal, because their line numbers change
 * often.
 */
function isAlike(a: DiffRow, b: DiffRow): boolean {
  if (isHunk(a) || isHunk(b)) return isHunk(a) && isHunk(b);
  if (a === null || b === null) return false;
  return a.kind === b.kind && a.text === b.text;
}

/** Returns the new index of a row after the file or the view mode has changed. */
export function findRowIndexInUpdatedDiff(
  oldDiff: DiffColumns,
  updatedDiff: DiffColumns,
  oldRowIndex: number,
): number {
  if (oldDiff === updatedDiff) return oldRowIndex;
  const hasSameViewMode = oldDiff.length === updatedDiff.length;
  if (!hasSameViewMode) {
    const previousRow = rowAt(oldDiff, oldRowIndex);
    const rowIndexes = updatedDiff.map((column) => column.indexOf(previousRow));
    return rowIndexes.find((index) => index >= 0) ?? 0;
  }

  const oldCount = oldDiff[0]?.length ?? 0;
  const newCount = updatedDiff[0]?.length ?? 0;
  const shorterCount = Math.min(oldCount, newCount);
  const isSameRow = (oldRow: number, newRow: number) =>
    isAlike(rowAt(oldDiff, oldRow), rowAt(updatedDiff, newRow));

  // Rows above the changed part keep their index. Rows below it keep their distance from the end.
  const maxEqualAtStart = Math.min(shorterCount, oldRowIndex + 1);
  let equalAtStart = 0;
  while (equalAtStart < maxEqualAtStart && isSameRow(equalAtStart, equalAtStart)) equalAtStart++;
  if (oldRowIndex < equalAtStart) return oldRowIndex;

  const maxEqualAtEnd = Math.min(shorterCount - equalAtStart, oldCount - oldRowIndex);
  let equalAtEnd = 0;
  while (
    equalAtEnd < maxEqualAtEnd &&
    isSameRow(oldCount - 1 - equalAtEnd, newCount - 1 - equalAtEnd)
  ) {
    equalAtEnd++;
  }
  if (oldRowIndex >= oldCount - equalAtEnd) return oldRowIndex + newCount - oldCount;
  // The row has changed, so the new list has no exact match for it. Returns the row's old index, unless the changed
  // part of the new list ends before this index. In that case, returns the index of the first row after the changed
  // part.
  return Math.min(oldRowIndex, newCount - equalAtEnd);
}

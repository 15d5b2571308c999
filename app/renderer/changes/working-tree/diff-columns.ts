import {
  type PausableWork,
  runSynchronously,
  splitIntoChunks,
} from '../../../../base/common/pausable-work';
import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';

export type DiffViewMode = 'unified' | 'split';

/** A row shows a line, the header of a hunk, or nothing if it is null. */
export type DiffRow = DiffHunk | HunkLine | null;

/** A single column for the unified view, or two columns of equal length with the lines before and after the change. */
export type DiffColumns = readonly (readonly DiffRow[])[];

export const isHunk = (row: DiffRow): row is DiffHunk => row !== null && 'lines' in row;

/**
 * Returns a function that adds lines to the two columns. It puts added lines next to the removed lines that they
 * replace.
 */
function pairSplitLines(before: DiffRow[], after: DiffRow[]) {
  /** The first row whose removed line has no added line next to it yet. */
  let unpaired = before.length;
  let last: HunkLine['kind'] | undefined;
  return (lines: readonly HunkLine[]): void => {
    for (const line of lines) {
      const { kind } = line;
      if (kind === 'add' && unpaired < before.length) {
        after[unpaired++] = line;
      } else {
        if (last === 'add') unpaired = before.length;
        before.push(kind === 'add' ? null : line);
        after.push(kind === 'remove' ? null : line);
        if (kind !== 'remove') unpaired = before.length;
      }
      last = kind;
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
  runSynchronously(createColumns(hunks, viewMode));

const known = new WeakMap<readonly DiffHunk[], Partial<Record<DiffViewMode, DiffColumns>>>();

/** Returns the columns of a diff. They are cached as long as the hunks exist. */
export function columnsOf(hunks: readonly DiffHunk[], viewMode: DiffViewMode): DiffColumns {
  const columns = known.get(hunks) ?? {};
  known.set(hunks, columns);
  columns[viewMode] ??= buildDiffColumns(hunks, viewMode);
  return columns[viewMode];
}

const LONG_FILE = 10_000;

/**
 * Prepares the columns of a long file before it is shown, with pauses. Otherwise, the page would freeze when the file
 * is opened.
 */
export function* layOutLongFile(hunks: readonly DiffHunk[]): PausableWork<void> {
  if (hunks.reduce((sum, { lines }) => sum + lines.length, 0) < LONG_FILE) return;
  const unified = yield* createColumns(hunks, 'unified');
  known.set(hunks, { unified, split: yield* createColumns(hunks, 'split') });
}

const rowAt = ([first, second]: DiffColumns, row: number): DiffRow =>
  first?.[row] ?? second?.[row] ?? null;

/**
 * Returns whether two rows have the same content. All hunk headers count as equal, because their line numbers change
 * often.
 */
const isAlike = (a: DiffRow, b: DiffRow): boolean =>
  a === null || b === null || isHunk(a) || isHunk(b)
    ? isHunk(a) && isHunk(b)
    : a.kind === b.kind && a.text === b.text;

/** Returns the index at which a row is found after the file or the view mode has changed. */
export function followRow(before: DiffColumns, after: DiffColumns, row: number): number {
  if (before === after) return row;
  const wanted = rowAt(before, row);
  if (before.length !== after.length) {
    const places = after.map((column) => column.indexOf(wanted));
    return places.find((place) => place >= 0) ?? 0;
  }
  const [oldCount, newCount] = [before[0]?.length ?? 0, after[0]?.length ?? 0];
  const most = Math.min(oldCount, newCount);
  let start = 0;
  while (start < most && start <= row && isAlike(rowAt(before, start), rowAt(after, start)))
    start++;
  if (row < start) return row;
  let end = 0;
  while (
    end < most - start &&
    end < oldCount - row &&
    isAlike(rowAt(before, oldCount - 1 - end), rowAt(after, newCount - 1 - end))
  ) {
    end++;
  }
  return row >= oldCount - end ? row + newCount - oldCount : Math.min(row, newCount - end);
}

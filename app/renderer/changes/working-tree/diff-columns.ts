import {
  type PausableWork,
  runWithoutPauses,
  splitIntoChunks,
} from '../../../../base/common/pausable-work';
import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';

export type DiffViewMode = 'unified' | 'split';

/** A hunk stands for its header; null leaves the row free. */
export type DiffRow = DiffHunk | HunkLine | null;

/** One below the other, or before and after side by side: then row by row of the same height. */
export type DiffColumns = readonly (readonly DiffRow[])[];

export const isHunk = (row: DiffRow): row is DiffHunk => row !== null && 'lines' in row;

/** Puts the lines of a hunk side by side: those that came stand beside those that they stand for. */
function pairSplitLines(before: DiffRow[], after: DiffRow[]) {
  /** The first old line of the last change that stands alone. */
  let alone = before.length;
  let last: HunkLine['kind'] | undefined;
  return (lines: readonly HunkLine[]): void => {
    for (const line of lines) {
      const { kind } = line;
      if (kind === 'add' && alone < before.length) {
        after[alone++] = line;
      } else {
        if (last === 'add') alone = before.length;
        before.push(kind === 'add' ? null : line);
        after.push(kind === 'remove' ? null : line);
        if (kind !== 'remove') alone = before.length;
      }
      last = kind;
    }
  };
}

function* columnsInPieces(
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
  runWithoutPauses(columnsInPieces(hunks, viewMode));

const known = new WeakMap<readonly DiffHunk[], Partial<Record<DiffViewMode, DiffColumns>>>();

/** The same columns as long as the file says the same. */
export function columnsOf(hunks: readonly DiffHunk[], viewMode: DiffViewMode): DiffColumns {
  const columns = known.get(hunks) ?? {};
  known.set(hunks, columns);
  columns[viewMode] ??= buildDiffColumns(hunks, viewMode);
  return columns[viewMode];
}

const LONG_FILE = 10_000;

/** Lays a long file out before it is shown: to do it then would hold up the page. */
export function* layOutLongFile(hunks: readonly DiffHunk[]): PausableWork<void> {
  if (hunks.reduce((sum, { lines }) => sum + lines.length, 0) < LONG_FILE) return;
  const unified = yield* columnsInPieces(hunks, 'unified');
  known.set(hunks, { unified, split: yield* columnsInPieces(hunks, 'split') });
}

const rowAt = ([first, second]: DiffColumns, row: number): DiffRow =>
  first?.[row] ?? second?.[row] ?? null;

/** The numbers in a hunk's header change with every line above it. */
const isAlike = (a: DiffRow, b: DiffRow): boolean =>
  a === null || b === null || isHunk(a) || isHunk(b)
    ? isHunk(a) && isHunk(b)
    : a.kind === b.kind && a.text === b.text;

/** Where the reader's row is after the file, or the way it is shown, has changed. */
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

import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';
import type { WorkingTreeDiffFile } from './working-tree-diff';

export type DiffViewMode = 'unified' | 'split';

/** A hunk stands for its header; null leaves the row free. */
export type DiffRow = DiffHunk | HunkLine | null;

/** One below the other, or before and after side by side: then row by row of the same height. */
export type DiffColumns = readonly (readonly DiffRow[])[];

export const isHunk = (row: DiffRow): row is DiffHunk => row !== null && 'lines' in row;

/** Lines that were taken away stand beside those that came for them. */
export function pairSplitLines(lines: readonly HunkLine[]): [HunkLine | null, HunkLine | null][] {
  const pairs: [HunkLine | null, HunkLine | null][] = [];
  let removed: HunkLine[] = [];
  let added = 0;
  for (const line of lines) {
    if (line.kind === 'remove') {
      if (added > 0) removed = [];
      added = 0;
      removed.push(line);
      pairs.push([line, null]);
    } else if (line.kind === 'add') {
      const beside = pairs[pairs.length - removed.length + added];
      if (added < removed.length && beside) beside[1] = line;
      else pairs.push([null, line]);
      added++;
    } else {
      removed = [];
      added = 0;
      pairs.push([line, line]);
    }
  }
  return pairs;
}

export function buildDiffColumns(hunks: readonly DiffHunk[], viewMode: DiffViewMode): DiffColumns {
  if (viewMode === 'unified') return [hunks.flatMap((hunk) => [hunk, ...hunk.lines])];
  const before: DiffRow[] = [];
  const after: DiffRow[] = [];
  for (const hunk of hunks) {
    before.push(hunk);
    after.push({ ...hunk, header: '' });
    for (const [left, right] of pairSplitLines(hunk.lines)) {
      before.push(left);
      after.push(right);
    }
  }
  return [before, after];
}

const known = new WeakMap<WorkingTreeDiffFile, Partial<Record<DiffViewMode, DiffColumns>>>();

/** The same columns as long as the file says the same. */
export function columnsOf(file: WorkingTreeDiffFile, viewMode: DiffViewMode): DiffColumns {
  const columns = known.get(file) ?? {};
  known.set(file, columns);
  columns[viewMode] ??= buildDiffColumns(file.hunks, viewMode);
  return columns[viewMode];
}

const rowAt = (columns: DiffColumns, row: number): DiffRow =>
  columns.map((column) => column[row] ?? null).find((entry) => entry !== null) ?? null;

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
  while (start < most && isAlike(rowAt(before, start), rowAt(after, start))) start++;
  if (row < start) return row;
  let end = 0;
  while (
    end < most - start &&
    isAlike(rowAt(before, oldCount - 1 - end), rowAt(after, newCount - 1 - end))
  ) {
    end++;
  }
  return row >= oldCount - end ? row + newCount - oldCount : Math.min(row, newCount - end);
}

/*
 * Counts the matches in a diff as a generator, so that its caller can let other work run at each
 * `yield`. The result is returned only at the end.
 */
import type { PausableWork } from '../../../../base/common/pausable-work';
import { createSearchPattern, findMatchRanges } from '../../../../base/common/search-pattern';
import type { HunkLine } from '../../transcript/files/read-hunks';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/** The number of lines that are searched before each pause. */
const PIECE_LINES = 2000;

export interface MatchingLine {
  fileKey: string;
  line: HunkLine;
}

export interface Matches {
  searched: string;
  count: number;
  first: MatchingLine | null;
}

/** Searches all lines, including those of collapsed files. */
export function* findMatches(
  files: readonly WorkingTreeDiffFile[],
  searched: string,
): PausableWork<Matches> {
  const found: Matches = { searched, count: 0, first: null };
  let lineCount = 0;
  if (!searched) return found;
  const pattern = createSearchPattern(searched);
  for (const { key, hunks } of files) {
    for (const { lines } of hunks) {
      for (const line of lines) {
        const { length } = findMatchRanges(line.text, pattern);
        // A line with three matches adds 3 to the count, but `first` keeps the earliest matching
        // line.
        if (length > 0) found.first ??= { fileKey: key, line };
        found.count += length;
        lineCount++;
        // The lines are counted across files, so many small files cause pauses as well.
        if (lineCount % PIECE_LINES === 0) yield;
      }
    }
  }
  return found;
}

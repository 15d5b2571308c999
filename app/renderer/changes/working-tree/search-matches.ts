import type { Pieces } from '../../../../base/common/in-pieces';
import type { HunkLine } from '../../transcript/files/read-hunks';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/** As it is looked for, without regard to case. */
export const searchedText = (query: string): string => query.trim().toLowerCase();

/** Where the text stands, never one over the other. */
export function findMatches(line: string, searched: string): number[] {
  const places: number[] = [];
  if (!searched) return places;
  const text = line.toLowerCase();
  for (let place = text.indexOf(searched); place >= 0; ) {
    places.push(place);
    place = text.indexOf(searched, place + searched.length);
  }
  return places;
}

/** So many lines are searched at a stretch. */
const PIECE_LINES = 2000;

export interface FoundLine {
  fileKey: string;
  line: HunkLine;
}

export interface Matches {
  searched: string;
  count: number;
  first: FoundLine | null;
}

/** In all lines, also those of closed files. */
export function* matchesInPieces(
  files: readonly WorkingTreeDiffFile[],
  searched: string,
): Pieces<Matches> {
  const found: Matches = { searched, count: 0, first: null };
  let lineCount = 0;
  if (!searched) return found;
  for (const { key, hunks } of files) {
    for (const { lines } of hunks) {
      for (const line of lines) {
        const { length } = findMatches(line.text, searched);
        if (length > 0) found.first ??= { fileKey: key, line };
        found.count += length;
        if (++lineCount % PIECE_LINES === 0) yield;
      }
    }
  }
  return found;
}

import type { Pieces } from '../../../../base/common/in-pieces';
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

/** In all lines, also those of closed files. */
export function* matchCountInPieces(
  files: readonly WorkingTreeDiffFile[],
  searched: string,
): Pieces<number> {
  let count = 0;
  let lineCount = 0;
  if (!searched) return count;
  for (const { hunks } of files) {
    for (const { lines } of hunks) {
      for (const { text } of lines) {
        count += findMatches(text, searched).length;
        if (++lineCount % PIECE_LINES === 0) yield;
      }
    }
  }
  return count;
}

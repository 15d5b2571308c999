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

/** In all lines, also those of closed files. */
export function countMatches(files: readonly WorkingTreeDiffFile[], searched: string): number {
  let count = 0;
  if (!searched) return count;
  for (const { hunks } of files) {
    for (const { lines } of hunks) {
      for (const { text } of lines) count += findMatches(text, searched).length;
    }
  }
  return count;
}

import { useMemo } from 'react';
import type { CodeWords } from '../../kit/code-words';
import { useCodeWords } from '../../kit/use-code-words';
import { diffSides, type PlaceInSide } from '../../transcript/files/diff-sides';
import { languageFromPath } from '../../transcript/files/language-from-path';
import type { HunkLine } from '../../transcript/files/read-hunks';
import { widestLine } from '../../transcript/files/widest-line';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/** The texts of a file before and after its change, with their colours once they are known. */
export interface FileColours {
  texts: Record<PlaceInSide['side'], { code: string; words: CodeWords | null }>;
  placeOf(line: HunkLine): PlaceInSide | undefined;
  /** In characters. */
  width: number;
}

export function useFileColours({ hunks, newPath, oldPath }: WorkingTreeDiffFile): FileColours {
  const { before, after, places, width } = useMemo(() => {
    const lines = hunks.flatMap((hunk) => hunk.lines);
    const sides = diffSides(lines);
    return {
      ...sides,
      places: new Map(lines.map((line, index) => [line, sides.places[index] ?? undefined])),
      width: Math.max(widestLine(sides.before), widestLine(sides.after)),
    };
  }, [hunks]);
  const language = languageFromPath(newPath || oldPath);
  const wordsBefore = useCodeWords(before, language);
  const wordsAfter = useCodeWords(after, language);
  return useMemo(
    () => ({
      texts: {
        before: { code: before, words: wordsBefore },
        after: { code: after, words: wordsAfter },
      },
      placeOf: (line) => places.get(line),
      width,
    }),
    [before, after, places, width, wordsBefore, wordsAfter],
  );
}

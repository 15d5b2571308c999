import { useCallback, useMemo } from 'react';
import type { PausableWork } from '../../../../base/common/pausable-work';
import type { CodeTokens } from '../../kit/code-words';
import { useCodeTokens } from '../../kit/use-code-words';
import { languageFromPath } from '../../transcript/files/language-from-path';
import { measureLongestLine } from '../../transcript/files/measure-longest-line';
import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';
import { type LinePosition, splitDiffSides } from '../../transcript/files/split-diff-sides';
import { useNonBlockingComputation } from './use-pausable-work';
import type { WorkingTreeDiffFile } from './working-tree-diff';

type Side = LinePosition['side'];

/** A file's text before and after the change, with syntax colors as soon as they are known. */
export interface SyntaxColors {
  texts: Record<Side, { code: string; words: CodeTokens | null }>;
  placeOf(line: HunkLine): LinePosition | undefined;
  /** The length of the longest line on each side of the diff, in characters. */
  widths: Record<Side, number>;
}

interface FileTexts extends Record<Side, string> {
  places: ReadonlyMap<HunkLine, LinePosition>;
  widths: Record<Side, number>;
}

/** The number of lines that are read before each pause, so that a long file doesn't block the page. */
const PIECE_LINES = 2000;
/**
 * The maximum length of a diff that gets syntax highlighting, in characters. Highlighting a longer diff would delay the
 * highlighting of other files.
 */
const MAX_COLORED_LENGTH = 2_000_000;

function* splitLines(hunks: readonly DiffHunk[]): Generator<HunkLine[]> {
  let chunk: HunkLine[] = [];
  for (const { lines } of hunks) {
    for (let start = 0; start < lines.length; ) {
      const part = lines.slice(start, start + PIECE_LINES - chunk.length);
      chunk.push(...part);
      start += part.length;
      if (chunk.length < PIECE_LINES) continue;
      yield chunk;
      chunk = [];
    }
  }
  yield chunk;
}

export function* readFileTexts(
  hunks: readonly DiffHunk[],
  isColored: boolean,
): PausableWork<FileTexts> {
  const texts = { before: '', after: '' };
  const places = new Map<HunkLine, LinePosition>();
  const widths = { before: 0, after: 0 };
  for (const lines of splitLines(hunks)) {
    const sides = splitDiffSides(lines);
    for (const side of ['before', 'after'] as const) {
      widths[side] = Math.max(widths[side], measureLongestLine(sides[side]));
    }
    if (isColored) {
      for (const [index, line] of lines.entries()) {
        const place = sides.places[index];
        if (!place) continue;
        const { side, from, to } = place;
        const ahead = texts[side].length;
        places.set(line, { side, from: ahead + from, to: ahead + to });
      }
      texts.before += sides.before;
      texts.after += sides.after;
    }
    if (lines.length === PIECE_LINES) yield;
  }
  return { ...texts, places, widths };
}

const NO_TEXTS: FileTexts = {
  before: '',
  after: '',
  places: new Map(),
  widths: { before: 0, after: 0 },
};

/** Returns a file's text before and after the change, with its syntax colors as soon as they are known. */
export function useSyntaxColors(file: WorkingTreeDiffFile): SyntaxColors {
  const { hunks, newPath, oldPath, rawDiff } = file;
  const isColored = rawDiff.length <= MAX_COLORED_LENGTH;
  const startReading = useCallback(() => readFileTexts(hunks, isColored), [hunks, isColored]);
  const { result: latestTexts = NO_TEXTS, isCurrent } = useNonBlockingComputation(startReading);
  // Keeps the previous line widths while a new diff is being read, so that the horizontal scroll position stays the
  // same.
  const { widths } = latestTexts;
  const { before, after, places } = isCurrent ? latestTexts : NO_TEXTS;
  const language = languageFromPath(newPath || oldPath);
  const tokensBefore = useCodeTokens(before, language);
  const tokensAfter = useCodeTokens(after, language);
  return useMemo(
    () => ({
      texts: {
        before: { code: before, words: tokensBefore },
        after: { code: after, words: tokensAfter },
      },
      placeOf: (line) => places.get(line),
      widths,
    }),
    [before, after, places, widths, tokensBefore, tokensAfter],
  );
}

/*
 * Joins the hunks of a file into one text per side, asks for the colours of both texts, and
 * records where each hunk line lies in the text of its side. The first step of reading runs while
 * rendering, so a diff of up to 2000 lines has its texts at once. A longer one is read on in an
 * effect, with a wait before each further step, and its texts arrive through state.
 */
import { useEffect, useMemo, useState } from 'react';
import type { CodeWords } from '../../kit/code-words';
import { useCodeWords } from '../../kit/use-code-words';
import { wait } from '../../services/cloud/wait';
import { diffSides, type PlaceInSide } from '../../transcript/files/diff-sides';
import { languageFromPath } from '../../transcript/files/language-from-path';
import type { DiffHunk, HunkLine } from '../../transcript/files/read-hunks';
import { widestLine } from '../../transcript/files/widest-line';
import type { WorkingTreeDiffFile } from './working-tree-diff';

/** The texts of a file before and after its change, with their colours once they are known. */
export interface FileColours {
  texts: Record<PlaceInSide['side'], { code: string; words: CodeWords | null }>;
  /**
   * Finds a line by object identity, so it must come from the same hunks. Undefined while a long
   * diff is still being read.
   */
  placeOf(line: HunkLine): PlaceInSide | undefined;
  /** In characters. */
  width: number;
}

interface FileTexts {
  before: string;
  after: string;
  places: ReadonlyMap<HunkLine, PlaceInSide>;
  width: number;
}

/** So many lines are read at a stretch: a longer file would hold up the page. */
const STEP_LINES = 2000;

export function* readTexts(hunks: readonly DiffHunk[]): Generator<undefined, FileTexts> {
  const lines = hunks.flatMap((hunk) => hunk.lines);
  const texts = { before: '', after: '' };
  const places = new Map<HunkLine, PlaceInSide>();
  let width = 0;
  for (let start = 0; start < lines.length; start += STEP_LINES) {
    // Pausing before a further step, not after each one, lets a diff of exactly 2000 lines finish
    // in the first call of `next()`. One of 4500 lines pauses twice, at 2000 and 4000.
    if (start > 0) yield;
    const step = lines.slice(start, start + STEP_LINES);
    const sides = diffSides(step);
    for (const [index, line] of step.entries()) {
      const place = sides.places[index];
      if (!place) continue;
      const { side, from, to } = place;
      // Places count from the start of this step's text. With 500 characters already gathered, 3
      // to 8 becomes 503 to 508, so the texts may grow only after this loop.
      const ahead = texts[side].length;
      places.set(line, { side, from: ahead + from, to: ahead + to });
    }
    texts.before += sides.before;
    texts.after += sides.after;
    width = Math.max(width, widestLine(sides.before), widestLine(sides.after));
  }
  return { ...texts, places, width };
}

const UNREAD: FileTexts = { before: '', after: '', places: new Map(), width: 0 };

/** Those of a long file come later. */
function useFileTexts(hunks: readonly DiffHunk[]): FileTexts {
  // The generator can't be restarted, so it is kept with its first result. The object's identity
  // also tells which hunks a late result belongs to.
  const reading = useMemo(() => {
    const steps = readTexts(hunks);
    const first = steps.next();
    return { steps, texts: first.done ? first.value : null };
  }, [hunks]);
  const [late, setLate] = useState<{ reading: typeof reading; texts: FileTexts }>();
  const isRead = reading.texts !== null || late?.reading === reading;
  useEffect(() => {
    if (isRead) return;
    let isWanted = true;
    const goOn = async () => {
      await wait(0);
      // New hunks or an unmount may have come during the wait. The old loop then ends without
      // setting state.
      if (!isWanted) return;
      const next = reading.steps.next();
      if (next.done) setLate({ reading, texts: next.value });
      else void goOn();
    };
    void goOn();
    return () => {
      isWanted = false;
    };
  }, [reading, isRead]);
  if (reading.texts) return reading.texts;
  // Until then the lines are as wide as before, so that the reader's place stays.
  return late?.reading === reading ? late.texts : { ...UNREAD, width: late?.texts.width ?? 0 };
}

export function useFileColours({ hunks, newPath, oldPath }: WorkingTreeDiffFile): FileColours {
  const { before, after, places, width } = useFileTexts(hunks);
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

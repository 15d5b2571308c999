import { formatCharacterCode } from '../../../../base/common/invisible-characters';
import { type PausableWork, runSynchronously } from '../../../../base/common/pausable-work';

export interface HunkLine {
  /** "meta" is what git says about the lines, and every line of a merge conflict. */
  kind: 'add' | 'remove' | 'context' | 'meta';
  text: string;
  oldNum?: number;
  newNum?: number;
}

export interface DiffHunk {
  /** The whole line with the "@@". */
  header: string;
  /** What git names behind the numbers, such as the function around the change. */
  context: string;
  lines: HunkLine[];
}

/** Where a hunk begins and how many lines it has, before and after the change, and what is said of it. */
const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(.*)/;
const COMBINED_HUNK = /^@@@+ .*?@@@+(.*)/;
/** Some programs write "Index:" and a line of "=" above the names. */
const FILE_HEADER = /^(?:diff |index |Index: |={20,}$|---|\+\+\+)/;

/** In characters: of so much text the lines are read at a stretch. */
const PIECE_LENGTH = 100_000;

/** With these a line reads otherwise than a compiler takes it: they show as their codes. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;
const withSigns = (text: string) => text.replace(DIRECTION_MARKS, formatCharacterCode);

function* piecesOfLines(text: string): Generator<string[]> {
  for (let start = 0; start <= text.length; ) {
    const end = text.indexOf('\n', start + PIECE_LENGTH);
    const piece = text.slice(start, end < 0 ? undefined : end);
    yield withSigns(piece).split('\n');
    start += piece.length + 1;
  }
}

function createHunkReader() {
  const hunks: DiffHunk[] = [];
  let lines: HunkLine[] | undefined;
  let isCombined = false;
  let oldNum = 1;
  let newNum = 1;
  // What the hunk's header promises and the patch has not shown yet.
  let oldLeft = 0;
  let newLeft = 0;

  function read(piece: readonly string[]): void {
    for (const line of piece) {
      const mark = line.charAt(0);
      // There a line that begins with "--" is a removed one that begins with "-".
      const isPromised = (oldLeft > 0 || newLeft > 0) && ' +-'.includes(mark);
      if (!isPromised && (!line || (!isCombined && FILE_HEADER.test(line)))) continue;
      if (line.startsWith('@@')) {
        const [, oldStart, oldCount = '1', newStart, newCount = '1', rest] = HUNK.exec(line) ?? [];
        if (oldStart && newStart) {
          oldNum = Number(oldStart);
          newNum = Number(newStart);
          oldLeft = Number(oldCount);
          newLeft = Number(newCount);
        }
        isCombined = line.startsWith('@@@');
        const context = rest ?? COMBINED_HUNK.exec(line)?.[1] ?? '';
        lines = [];
        hunks.push({ header: line, context: context.trim(), lines });
        continue;
      }
      if (!lines) {
        lines = [];
        hunks.push({ header: '', context: '', lines });
      }
      if (isCombined || mark === '\\') {
        lines.push({ kind: 'meta', text: line });
      } else if (mark === '+') {
        lines.push({ kind: 'add', text: line.slice(1), newNum: newNum++ });
        newLeft--;
      } else if (mark === '-') {
        lines.push({ kind: 'remove', text: line.slice(1), oldNum: oldNum++ });
        oldLeft--;
      } else {
        const text = mark === ' ' ? line.slice(1) : line;
        lines.push({ kind: 'context', text, oldNum: oldNum++, newNum: newNum++ });
        oldLeft--;
        newLeft--;
      }
    }
  }
  return { hunks, read };
}

/** The hunks of one file's patch, with the numbers of their lines before and after the change. */
export function* hunksInPieces(patch: string): PausableWork<DiffHunk[]> {
  const { hunks, read } = createHunkReader();
  for (const piece of piecesOfLines(patch)) {
    read(piece);
    yield;
  }
  return hunks;
}

export const readHunks = (patch: string): DiffHunk[] => runSynchronously(hunksInPieces(patch));

/** How wide the numbers get, before and after the change. */
export function digitsOf(hunks: readonly Pick<DiffHunk, 'header'>[]): number {
  const [, ...numbers] = HUNK.exec(hunks.at(-1)?.header ?? '') ?? [];
  const [oldStart = 0, oldCount = 0, newStart = 0, newCount = 0] = numbers.map((number = '1') =>
    Number(number),
  );
  return String(Math.max(oldStart + oldCount, newStart + newCount) - 1).length;
}

/** How wide the numbers of all files in a list get, which end at one column. */
export const digitsOfPatches = (patches: readonly (string | undefined)[]): number =>
  Math.max(
    ...patches.map((patch = '') =>
      digitsOf([{ header: patch.slice(patch.lastIndexOf('\n@@ ') + 1) }]),
    ),
  );

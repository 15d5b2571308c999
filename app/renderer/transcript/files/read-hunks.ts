import { formatCharacterCode } from '../../../../base/common/invisible-characters';
import { type PausableWork, runWithoutPausing } from '../../../../base/common/pausable-work';

export interface HunkLine {
  /** "meta" stands for git's remarks, such as a missing newline at the end, and for all lines of a merge conflict. */
  kind: 'add' | 'remove' | 'context' | 'meta';
  text: string;
  oldNum?: number;
  newNum?: number;
}

export interface DiffHunk {
  /** The hunk's header: the complete line that begins with "@@". */
  header: string;
  context: string;
  lines: HunkLine[];
}

/** Matches a hunk's header. If the number of lines is missing, it is 1. */
const HUNK =
  /^@@ -(?<oldStart>\d+)(?:,(?<oldCount>\d+))? \+(?<newStart>\d+)(?:,(?<newCount>\d+))? @@(?<context>.*)/;
const COMBINED_HUNK = /^@@@+ .*?@@@+(.*)/;
/** Matches the lines above the hunks. Some programs write "Index:" and a line of "=" there. */
const FILE_HEADER = /^(?:diff |index |Index: |={20,}$|---|\+\+\+)/;

const DIGITS_WITHOUT_HUNKS = 2;

/** The number of characters to process before other work gets a chance to run. */
const PIECE_LENGTH = 100_000;

/**
 * Matches characters that change the direction of text. They can make code look different from what a compiler reads.
 */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;
const showDirectionMarks = (text: string) => text.replace(DIRECTION_MARKS, formatCharacterCode);

function* piecesOfLines(text: string): Generator<string[]> {
  for (let start = 0; start <= text.length; ) {
    const end = text.indexOf('\n', start + PIECE_LENGTH);
    const piece = text.slice(start, end < 0 ? undefined : end);
    yield showDirectionMarks(piece).split('\n');
    start += piece.length + 1;
  }
}

function createHunkReader() {
  const hunks: DiffHunk[] = [];
  let hunkLines: HunkLine[] | undefined;
  let isCombined = false;
  let oldNum = 1;
  let newNum = 1;
  // The number of lines that are left in the current hunk, in the old and in the new file.
  let oldLeft = 0;
  let newLeft = 0;

  function beginHunk(header: string, context: string): HunkLine[] {
    const lines: HunkLine[] = [];
    hunks.push({ header, context, lines });
    return lines;
  }

  function readHeader(header: string): void {
    const fields = HUNK.exec(header)?.groups;
    if (fields) {
      oldNum = Number(fields.oldStart);
      newNum = Number(fields.newStart);
      oldLeft = Number(fields.oldCount ?? 1);
      newLeft = Number(fields.newCount ?? 1);
    }
    isCombined = header.startsWith('@@@');
    const context = fields?.context ?? COMBINED_HUNK.exec(header)?.[1] ?? '';
    hunkLines = beginHunk(header, context.trim());
  }

  function createLine(line: string): HunkLine {
    const mark = line.charAt(0);
    if (isCombined || mark === '\\') return { kind: 'meta', text: line };
    if (mark === '+') {
      newLeft--;
      return { kind: 'add', text: line.slice(1), newNum: newNum++ };
    }
    if (mark === '-') {
      oldLeft--;
      return { kind: 'remove', text: line.slice(1), oldNum: oldNum++ };
    }
    oldLeft--;
    newLeft--;
    const text = mark === ' ' ? line.slice(1) : line;
    return { kind: 'context', text, oldNum: oldNum++, newNum: newNum++ };
  }

  function read(piece: readonly string[]): void {
    for (const line of piece) {
      // Whether the line is within a hunk. There, a line such as "--- a" isn't a file header, but says that the line
      // "-- a" was removed.
      const isInHunk = (oldLeft > 0 || newLeft > 0) && ' +-'.includes(line.charAt(0));
      if (!isInHunk) {
        const isFileHeader = !isCombined && FILE_HEADER.test(line);
        if (!line || isFileHeader) continue;
      }
      if (line.startsWith('@@')) {
        readHeader(line);
        continue;
      }
      hunkLines ??= beginHunk('', '');
      hunkLines.push(createLine(line));
    }
  }
  return { hunks, read };
}

/**
 * Parses the hunks of one file's patch, with line numbers before and after the change. Yields regularly, so that other
 * work can run.
 */
export function* parseHunksInSteps(patch: string): PausableWork<DiffHunk[]> {
  const { hunks, read } = createHunkReader();
  for (const piece of piecesOfLines(patch)) {
    read(piece);
    yield;
  }
  return hunks;
}

export const parseHunks = (patch: string): DiffHunk[] =>
  runWithoutPausing(parseHunksInSteps(patch));

/** Returns how many digits the largest line number has. */
export function countLineNumberDigits(hunks: readonly Pick<DiffHunk, 'header'>[]): number {
  const lastHeader = HUNK.exec(hunks.at(-1)?.header ?? '')?.groups;
  if (!lastHeader) return DIGITS_WITHOUT_HUNKS;
  const { oldStart, oldCount = 1, newStart, newCount = 1 } = lastHeader;
  const lastOldLine = Number(oldStart) + Number(oldCount) - 1;
  const lastNewLine = Number(newStart) + Number(newCount) - 1;
  return String(Math.max(lastOldLine, lastNewLine)).length;
}

/** Returns how many digits the largest line number of all patches has, so that their numbers can be aligned. */
export const countPatchLineNumberDigits = (patches: readonly (string | undefined)[]): number =>
  Math.max(
    ...patches.map((patch = '') =>
      countLineNumberDigits([{ header: patch.slice(patch.lastIndexOf('\n@@ ') + 1) }]),
    ),
  );

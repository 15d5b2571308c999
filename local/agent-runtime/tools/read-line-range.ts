import { z } from 'zod';
import { MAX_ANSWER_LENGTH, type ToolAnswer } from './agent-tool';
import { ToolRefusal } from './contained-path';
import type { LineRange } from './seen-lines';
import { toUnixLineEndings } from './text-encoding';

const DEFAULT_LINES = 2_000;

/** The arguments with which an agent chooses the lines to read. */
export const lineRangeInput = {
  offset: z.int().min(1).default(1).describe('First line to read, counted from 1.'),
  limit: z.int().min(1).default(DEFAULT_LINES).describe('Maximum lines.'),
};

export function countLines(text: string): number {
  if (text === '') return 0;
  return text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
}

export interface LineExcerpt {
  lines: string[];
  hasMore: boolean;
  /** Whether `lines` contains only the beginning of a single, very long line. */
  isCut: boolean;
}

/**
 * Returns a text from the given line on. Stops reading as soon as it has more lines than `maxLines`, or more text than
 * an answer can contain.
 */
async function readFromLine(
  pieces: Iterable<string> | AsyncIterable<string>,
  firstLine: number,
  maxLines: number,
): Promise<{ text: string; hasReachedEnd: boolean }> {
  let text = '';
  let lineBreakCount = 0;
  let currentLine = 1;
  for await (const piece of pieces) {
    let wantedStart = 0;
    while (currentLine < firstLine) {
      const lineBreak = piece.indexOf('\n', wantedStart);
      if (lineBreak < 0) break;
      wantedStart = lineBreak + 1;
      currentLine++;
    }
    if (currentLine < firstLine) continue;

    const wantedPart = piece.slice(wantedStart);
    text += wantedPart;
    lineBreakCount += wantedPart.split('\n').length - 1;
    // Reads up to twice the maximum length, because the text becomes shorter when the caller replaces Windows line
    // endings.
    const hasEnough = lineBreakCount > maxLines || text.length > 2 * MAX_ANSWER_LENGTH;
    if (hasEnough) return { text, hasReachedEnd: false };
  }
  return { text, hasReachedEnd: true };
}

/**
 * Reads a range of lines from a text that may be too large for the memory. Returns as many complete lines as an answer
 * can contain.
 */
async function readLineRange(
  pieces: Iterable<string> | AsyncIterable<string>,
  firstLine: number,
  maxLines: number,
): Promise<LineExcerpt> {
  const { text, hasReachedEnd } = await readFromLine(pieces, firstLine, maxLines);
  const availableLines = toUnixLineEndings(text).split('\n');
  // Removes the empty string after the last line break, which isn't a line.
  if (hasReachedEnd && availableLines.at(-1) === '') availableLines.pop();

  const lines: string[] = [];
  let remainingLength = MAX_ANSWER_LENGTH;
  for (const line of availableLines.slice(0, maxLines)) {
    remainingLength -= line.length + 1;
    if (remainingLength < 0) break;
    lines.push(line);
  }

  const [longLine] = availableLines;
  const isCut = lines.length === 0 && longLine !== undefined;
  if (isCut) lines.push(longLine.slice(0, MAX_ANSWER_LENGTH));
  return { lines, hasMore: !hasReachedEnd || availableLines.length > lines.length, isCut };
}

interface TextSource {
  name: string;
  pieces: Iterable<string> | AsyncIterable<string>;
  /** The total number of lines, if it is known. */
  total?: number;
  /** The text to add after the last line, such as a line break. */
  end?: string;
}

/** Returns a range of lines as text for the agent, with a note about the remaining lines. */
export async function readLineRangeForAgent(
  { name, pieces, total, end = '' }: TextSource,
  { offset, limit }: { offset: number; limit: number },
): Promise<ToolAnswer & { shown: LineRange[] }> {
  if (total === 0) return { text: 'The file is empty.', summary: '0 lines', shown: [] };
  const { lines, hasMore, isCut } = await readLineRange(pieces, offset, limit);
  if (lines.length === 0) throw new ToolRefusal(`${name} has no line ${offset}.`);

  const lastLine = offset + lines.length - 1;
  let text = lines.join('\n');
  if (!hasMore) text += end;
  if (isCut) {
    text += `\n[Line ${offset} is too long to show all of it. Read the rest with a command.]`;
  }
  if (hasMore || offset > 1) {
    let remainder = '';
    // Names the total number of lines only if it is known. Long texts aren't counted completely.
    if (total) remainder = ` of ${total}`;
    else if (hasMore) remainder = '; more follow';
    text += `\n[Lines ${offset} to ${lastLine}${remainder}]`;
  }
  return {
    text,
    summary: `${lines.length} lines`,
    // If the last line was cut off, doesn't record it as seen, because the agent knows only its beginning.
    shown: isCut ? [] : [[offset, lastLine]],
  };
}

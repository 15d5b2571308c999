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
  /** Whether there are further lines. */
  hasMore: boolean;
  /** Whether there is only one line, and it was too long to be returned completely. */
  isCut: boolean;
}

/**
 * Reads a range of lines from a text that may be too large for the memory. Returns as many complete lines as an answer
 * can contain.
 */
export async function readLineRange(
  pieces: Iterable<string> | AsyncIterable<string>,
  firstLine: number,
  maxLines: number,
): Promise<LineExcerpt> {
  let line = 1;
  let text = '';
  let lineEnds = 0;
  let isOver = true;
  for await (const piece of pieces) {
    let start = 0;
    for (; line < firstLine; line++) {
      const end = piece.indexOf('\n', start);
      if (end < 0) break;
      start = end + 1;
    }
    if (line < firstLine) continue;
    const part = piece.slice(start);
    text += part;
    lineEnds += part.split('\n').length - 1;
    if (lineEnds > maxLines || text.length > 2 * MAX_ANSWER_LENGTH) {
      isOver = false;
      break;
    }
  }

  const newLines = toUnixLineEndings(text).split('\n');
  if (isOver && newLines.at(-1) === '') newLines.pop();
  let room = MAX_ANSWER_LENGTH;
  const fitting = newLines.slice(0, maxLines).findIndex((each) => {
    room -= each.length + 1;
    return room < 0;
  });
  const isCut = fitting === 0;
  const count = fitting < 0 ? maxLines : Math.max(1, fitting);
  const lines = newLines.slice(0, count).map((each) => each.slice(0, MAX_ANSWER_LENGTH));
  return { lines, hasMore: !isOver || newLines.length > lines.length, isCut };
}

interface WindowedText {
  name: string;
  pieces: Iterable<string> | AsyncIterable<string>;
  /** The total number of lines, if it is known. */
  total?: number;
  /** The text to add after the last line, such as a line break. */
  end?: string;
}

/** Returns a range of lines as the agent reads it, with a note about the remaining lines. */
export async function createLineRangeAnswer(
  { name, pieces, total, end = '' }: WindowedText,
  { offset, limit }: { offset: number; limit: number },
): Promise<ToolAnswer & { shown: LineRange[] }> {
  if (total === 0) return { text: 'The file is empty.', summary: '0 lines', shown: [] };
  const { lines, hasMore, isCut } = await readLineRange(pieces, offset, limit);
  if (lines.length === 0) throw new ToolRefusal(`${name} has no line ${offset}.`);
  const last = offset + lines.length - 1;
  const notes = [
    isCut && `Line ${offset} is too long to show all of it. Read the rest with a command.`,
    (hasMore || offset > 1) &&
      `Lines ${offset} to ${last}${total ? ` of ${total}` : hasMore ? '; more follow' : ''}`,
  ];
  return {
    text:
      lines.join('\n') +
      (hasMore ? '' : end) +
      notes.map((note) => (note ? `\n[${note}]` : '')).join(''),
    summary: `${lines.length} lines`,
    shown: isCut ? [] : [[offset, last]],
  };
}

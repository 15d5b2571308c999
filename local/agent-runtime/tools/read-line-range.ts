import { z } from 'zod';
import { MAX_ANSWER_LENGTH, type ToolAnswer } from './agent-tool';
import { ToolRefusal } from './contained-path';
import type { LineRange } from './seen-lines';
import { toUnixLineEndings } from './text-encoding';

const DEFAULT_LINES = 2_000;

/** How a tool is told which lines to read. */
export const lineRangeInput = {
  offset: z.int().min(1).default(1).describe('First line to read, counted from 1.'),
  limit: z.int().min(1).default(DEFAULT_LINES).describe('Most lines to read.'),
};

export function countLines(text: string): number {
  if (text === '') return 0;
  return text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
}

export interface LineExcerpt {
  lines: string[];
  /** The text goes on after the last line. */
  hasMore: boolean;
  /** The only line was too long to be shown whole. */
  isCut: boolean;
}

/** Some lines of a text that may be too large to be held: as many whole lines as an answer takes. */
export async function readLineRange(
  pieces: Iterable<string> | AsyncIterable<string>,
  firstLine: number,
  mostLines: number,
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
    if (lineEnds > mostLines || text.length > 2 * MAX_ANSWER_LENGTH) {
      isOver = false;
      break;
    }
  }

  const found = toUnixLineEndings(text).split('\n');
  if (isOver && found.at(-1) === '') found.pop();
  let room = MAX_ANSWER_LENGTH;
  const fitting = found.slice(0, mostLines).findIndex((each) => {
    room -= each.length + 1;
    return room < 0;
  });
  const isCut = fitting === 0;
  const count = fitting < 0 ? mostLines : Math.max(1, fitting);
  const lines = found.slice(0, count).map((each) => each.slice(0, MAX_ANSWER_LENGTH));
  return { lines, hasMore: !isOver || found.length > lines.length, isCut };
}

interface WindowedText {
  name: string;
  pieces: Iterable<string> | AsyncIterable<string>;
  /** How many lines there are, where that is known. */
  total?: number;
  /** What follows the last line of the whole. */
  end?: string;
}

/** Some lines of a text as an agent reads them, with a note on what else there is. */
export async function createLineRangeAnswer(
  { name, pieces, total, end = '' }: WindowedText,
  { offset, limit }: { offset: number; limit: number },
): Promise<ToolAnswer & { shown: LineRange[] }> {
  if (total === 0) return { text: 'The file is empty.', summary: '0 lines', shown: [] };
  const { lines, hasMore, isCut } = await readLineRange(pieces, offset, limit);
  if (lines.length === 0) throw new ToolRefusal(`${name} has no line ${offset}.`);
  const last = offset + lines.length - 1;
  const notes = [
    isCut && `Line ${offset} is too long to be shown whole; a command can cut out the rest.`,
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

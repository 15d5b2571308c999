import { LONGEST_ANSWER } from './agent-tool';
import { withPlainLineEnds } from './text-form';

export interface TextWindow {
  lines: string[];
  /** The text goes on after the last line. */
  hasMore: boolean;
  /** The only line was too long to be shown whole. */
  isCut: boolean;
}

/** Some lines of a text that may be too large to be held: as many whole lines as an answer takes. */
export async function readWindow(
  pieces: Iterable<string> | AsyncIterable<string>,
  firstLine: number,
  mostLines: number,
): Promise<TextWindow> {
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
    if (lineEnds > mostLines || text.length > 2 * LONGEST_ANSWER) {
      isOver = false;
      break;
    }
  }

  const found = withPlainLineEnds(text).split('\n');
  if (isOver && found.at(-1) === '') found.pop();
  let room = LONGEST_ANSWER;
  const fitting = found.slice(0, mostLines).findIndex((each) => {
    room -= each.length + 1;
    return room < 0;
  });
  const isCut = fitting === 0;
  const count = fitting < 0 ? mostLines : Math.max(1, fitting);
  const lines = found.slice(0, count).map((each) => each.slice(0, LONGEST_ANSWER));
  return { lines, hasMore: !isOver || found.length > lines.length, isCut };
}

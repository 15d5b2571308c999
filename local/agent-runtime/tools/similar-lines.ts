const MOST_LINES = 20;
const LONGEST_LINE = 300;
/** The minimum length of a line that is searched for. Shorter lines, such as a bracket, occur everywhere. */
const SHORTEST_HINT = 3;

const removeWhiteSpace = (line: string): string => line.replace(/\s+/g, '');
const wordsOf = (line: string): Set<string> => new Set(line.match(/[\p{L}\p{N}_]+/gu));

/**
 * Returns the index at which most of the wanted lines occur in their order, regardless of white space. Returns -1 if
 * there is none.
 */
function findEqualLines(lines: readonly string[], wanted: readonly string[]): number {
  const places = new Map<string, number[]>();
  for (const [offset, line] of wanted.entries()) {
    const key = removeWhiteSpace(line);
    if (key.length >= SHORTEST_HINT) places.set(key, [...(places.get(key) ?? []), offset]);
  }
  const scores = new Map<number, number>();
  for (const [index, line] of lines.entries()) {
    const key = removeWhiteSpace(line);
    for (const offset of places.get(key) ?? []) {
      const start = index - offset;
      if (start >= 0) scores.set(start, (scores.get(start) ?? 0) + key.length);
    }
  }
  const [best] = [...scores].reduce((a, b) => (b[1] > a[1] ? b : a), [-1, 0]);
  return best;
}

/**
 * Finds the line that has the most words in common with the longest wanted line. Returns the index at which the wanted
 * lines would then begin, or -1.
 */
function findSimilarLine(lines: readonly string[], wanted: readonly string[]): number {
  const longest = wanted.reduce((a, b) => (b.trim().length > a.trim().length ? b : a), '');
  const words = wordsOf(longest);
  let best = -1;
  let most = words.size / 3;
  for (const [index, line] of lines.entries()) {
    const common = [...wordsOf(line)].filter((word) => words.has(word)).length;
    if (common <= most) continue;
    most = common;
    best = index;
  }
  return best < 0 ? -1 : Math.max(0, best - wanted.indexOf(longest));
}

function whiteSpaceNote(found: readonly string[], wanted: readonly string[], start: number) {
  const isAlike = wanted.every(
    (line, index) => removeWhiteSpace(line) === removeWhiteSpace(found[index] ?? ''),
  );
  const firstDifference = wanted.findIndex((line, index) => line !== found[index]);
  if (!isAlike || firstDifference < 0) return '';
  const [there, given] = [found[firstDifference], wanted[firstDifference]].map((line) =>
    JSON.stringify(line),
  );
  return `\nOnly the whitespace differs: line ${start + firstDifference + 1} is ${there}, but you passed ${given}.`;
}

/** Returns the lines that are most similar to a text that wasn't found, so that an agent can correct its edit. */
export function describeSimilarLines(text: string, missingText: string): string {
  const lines = text.split('\n');
  const missingLines = missingText.replace(/\n$/, '').split('\n');
  let start = findEqualLines(lines, missingLines);
  if (start < 0) start = findSimilarLine(lines, missingLines);
  if (start < 0) return '';
  const similarLines = lines.slice(start, start + missingLines.length);
  const shown = similarLines
    .slice(0, MOST_LINES)
    .map((line, index) => `${start + index + 1}: ${line.slice(0, LONGEST_LINE)}`);
  return `The most similar lines are:\n${shown.join('\n')}${whiteSpaceNote(similarLines, missingLines, start)}`;
}

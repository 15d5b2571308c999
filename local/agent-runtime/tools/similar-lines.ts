const MOST_LINES = 20;
const LONGEST_LINE = 300;
const MIN_LINE_LENGTH = 3;

const removeWhiteSpace = (line: string): string => line.replace(/\s+/g, '');
const wordsOf = (line: string): Set<string> => new Set(line.match(/[\p{L}\p{N}_]+/gu));

/**
 * Returns the index at which the wanted lines best match `lines`, or -1 if none match. Ignores white space and very
 * short lines.
 */
function findEqualLines(lines: readonly string[], wanted: readonly string[]): number {
  const wantedIndexes = new Map<string, number[]>();
  for (const [index, line] of wanted.entries()) {
    const key = removeWhiteSpace(line);
    if (key.length < MIN_LINE_LENGTH) continue;
    wantedIndexes.set(key, [...(wantedIndexes.get(key) ?? []), index]);
  }

  const matchingLengthByStart = new Map<number, number>();
  for (const [index, line] of lines.entries()) {
    const key = removeWhiteSpace(line);
    for (const wantedIndex of wantedIndexes.get(key) ?? []) {
      const start = index - wantedIndex;
      if (start < 0) continue;
      matchingLengthByStart.set(start, (matchingLengthByStart.get(start) ?? 0) + key.length);
    }
  }

  let bestStart = -1;
  let bestLength = 0;
  for (const [start, matchingLength] of matchingLengthByStart) {
    if (matchingLength <= bestLength) continue;
    bestStart = start;
    bestLength = matchingLength;
  }
  return bestStart;
}

/**
 * Estimates the index at which the wanted lines begin in `lines`. For this, finds the line that has the most words in
 * common with the longest wanted line. Returns -1 if no line is similar enough.
 */
function findSimilarLine(lines: readonly string[], wanted: readonly string[]): number {
  const longestLine = wanted.reduce((a, b) => (b.trim().length > a.trim().length ? b : a), '');
  const wantedWords = wordsOf(longestLine);
  let bestIndex = -1;
  let mostCommonWords = wantedWords.size / 3;
  for (const [index, line] of lines.entries()) {
    const commonWords = [...wordsOf(line)].filter((word) => wantedWords.has(word)).length;
    if (commonWords <= mostCommonWords) continue;
    mostCommonWords = commonWords;
    bestIndex = index;
  }
  if (bestIndex < 0) return -1;
  return Math.max(0, bestIndex - wanted.indexOf(longestLine));
}

/** Returns a note if the lines in the file differ from the wanted ones only in their white space. */
function whiteSpaceNote(linesInFile: readonly string[], wanted: readonly string[], start: number) {
  const areAlike = wanted.every(
    (line, index) => removeWhiteSpace(line) === removeWhiteSpace(linesInFile[index] ?? ''),
  );
  const firstDifference = wanted.findIndex((line, index) => line !== linesInFile[index]);
  if (!areAlike || firstDifference < 0) return '';
  const lineInFile = JSON.stringify(linesInFile[firstDifference]);
  const wantedLine = JSON.stringify(wanted[firstDifference]);
  return `\nOnly the whitespace differs: line ${start + firstDifference + 1} is ${lineInFile}, but you passed ${wantedLine}.`;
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

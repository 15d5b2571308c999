/** The types of tokens in highlighted code. Each has its own color. */
export const wordKinds = [
  'plain',
  'comment',
  'keyword',
  'string',
  'number',
  'function',
  'class',
  'tag',
  'deleted',
] as const;

export type WordKind = (typeof wordKinds)[number];

/**
 * The tokens of a text, in order. `ends` contains the position after each token, and `kinds` the index of its type in
 * `wordKinds`.
 */
export interface CodeWords {
  ends: Uint32Array;
  kinds: Uint8Array;
}

export interface CodeWord {
  start: number;
  text: string;
  kind: WordKind;
}

/** Returns the index of the first token that ends after the given position. */
function firstWordAfter({ ends }: CodeWords, position: number): number {
  let low = 0;
  let high = ends.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((ends[middle] ?? 0) > position) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Returns the tokens between two positions. Tokens that extend beyond these positions are cut off. */
export function getWordsBetween(
  code: string,
  words: CodeWords,
  from: number,
  to: number,
): CodeWord[] {
  const wordsInRange: CodeWord[] = [];
  let start = from;
  let wordIndex = firstWordAfter(words, from);
  while (start < to) {
    const end = Math.min(words.ends[wordIndex] ?? to, to);
    const kind = wordKinds[words.kinds[wordIndex] ?? 0] ?? 'plain';
    wordsInRange.push({ start, text: code.slice(start, end), kind });
    start = end;
    wordIndex++;
  }
  return wordsInRange;
}

/** What a word of code is; each has its colour. */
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

/** A text's words one after the other: where each ends, and its place among the kinds. */
export interface CodeWords {
  ends: Uint32Array;
  kinds: Uint8Array;
}

export interface CodeWord {
  start: number;
  text: string;
  kind: WordKind;
}

/** The first word that reaches beyond this place. */
function firstWordAfter({ ends }: CodeWords, place: number): number {
  let low = 0;
  let high = ends.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((ends[middle] ?? 0) > place) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The words of a part of the code; those at its edges are cut there. */
export function wordsBetween(code: string, words: CodeWords, from: number, to: number): CodeWord[] {
  const found: CodeWord[] = [];
  let start = from;
  for (let index = firstWordAfter(words, from); start < to; index++) {
    const end = Math.min(words.ends[index] ?? to, to);
    const kind = wordKinds[words.kinds[index] ?? 0] ?? 'plain';
    found.push({ start, text: code.slice(start, end), kind });
    start = end;
  }
  return found;
}

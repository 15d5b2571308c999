/** The types of tokens in highlighted code. Each has its own color. */
export const tokenKinds = [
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

export type TokenKind = (typeof tokenKinds)[number];

/**
 * The tokens of a text, in order. `ends` contains the position after each token, and `kinds` the index of its type in
 * `tokenKinds`.
 */
export interface CodeTokens {
  ends: Uint32Array;
  kinds: Uint8Array;
}

export interface CodeToken {
  start: number;
  text: string;
  kind: TokenKind;
}

/** Returns the index of the first token that ends after the given position. */
function findFirstTokenAfter({ ends }: CodeTokens, position: number): number {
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
export function getTokensBetween(
  code: string,
  tokens: CodeTokens,
  from: number,
  to: number,
): CodeToken[] {
  const tokensInRange: CodeToken[] = [];
  let start = from;
  let tokenIndex = findFirstTokenAfter(tokens, from);
  while (start < to) {
    // If no tokens are left, treat the rest of the range as plain text.
    const end = Math.min(tokens.ends[tokenIndex] ?? to, to);
    const kind = tokenKinds[tokens.kinds[tokenIndex] ?? 0] ?? 'plain';
    tokensInRange.push({ start, text: code.slice(start, end), kind });
    start = end;
    tokenIndex++;
  }
  return tokensInRange;
}

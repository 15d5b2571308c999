/**
 * Returns whether a text matches a pattern in which "*" stands for any text without a slash, and "**" for any text. The
 * running time is proportional to the length of both, so that no pattern can take very long.
 */
function matchesGlob(text: string, pattern: string): boolean {
  const size = text.length + 1;
  // `reachable[n]` is 1 if the parts of the pattern that were processed so far match the first `n` characters of the
  // text.
  let reachable = new Uint8Array(size);
  reachable[0] = 1;
  for (const part of pattern.match(/\*+|[^*]/gs) ?? []) {
    const next = new Uint8Array(size);
    const isWild = part.startsWith('*');
    for (let position = 0; position < size; position++) {
      const character = text[position - 1];
      // A wildcard can match several characters, so it can also continue from a position that it has already reached
      // itself (`next`).
      const reachedBefore = (isWild ? next : reachable)[position - 1] ?? 0;
      const matchesCharacter = isWild ? part !== '*' || character !== '/' : part === character;
      // A wildcard may match nothing, so every position that the pattern could reach without it still counts as
      // reached.
      next[position] = (isWild && reachable[position]) || (matchesCharacter ? reachedBefore : 0);
    }
    reachable = next;
  }
  return reachable[text.length] === 1;
}

/**
 * Returns whether a URL matches a pattern. A pattern that starts with a slash is compared with the path, query and
 * fragment only.
 */
export function urlMatchesPattern(url: string, pattern: string): boolean {
  let candidate = url;
  if (pattern.startsWith('/')) {
    if (!URL.canParse(url)) return false;
    const { pathname, search, hash } = new URL(url);
    candidate = pathname + search + hash;
  }
  return pattern.includes('*') ? matchesGlob(candidate, pattern) : candidate === pattern;
}

/**
 * Returns whether a text matches a pattern. In the pattern, "*" matches any text without a slash, and "**" any text.
 * Doesn't use a regular expression, because matching some patterns would then take very long.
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
      // For a wildcard, looks up the previous position in `next` instead of `reachable`. A wildcard can match several
      // characters, and only `next` contains the positions that this wildcard has already reached.
      const reachedBefore = (isWild ? next : reachable)[position - 1] ?? 0;
      const matchesCharacter = isWild ? part !== '*' || character !== '/' : part === character;
      // A wildcard may match zero characters, so every position that was reachable before the wildcard is still
      // reachable after it.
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

/** "*" is any text without a slash, "**" any text at all. Takes its time once, whatever is asked. */
function matchesGlob(text: string, pattern: string): boolean {
  const size = text.length + 1;
  // The places in the text that the pattern can have come to so far, as ones.
  let places = new Uint8Array(size);
  places[0] = 1;
  for (const part of pattern.match(/\*+|[^*]/gs) ?? []) {
    const next = new Uint8Array(size);
    const isWild = part.startsWith('*');
    for (let place = 0; place < size; place++) {
      const character = text[place - 1];
      const before = (isWild ? next : places)[place - 1] ?? 0;
      const goesOn = isWild ? part !== '*' || character !== '/' : part === character;
      next[place] = (isWild && places[place]) || (goesOn ? before : 0);
    }
    places = next;
  }
  return places[text.length] === 1;
}

/** A pattern that begins with a slash is one of the path and all that follows it. */
export function urlMatchesPattern(url: string, pattern: string): boolean {
  let candidate = url;
  if (pattern.startsWith('/')) {
    if (!URL.canParse(url)) return false;
    const { pathname, search, hash } = new URL(url);
    candidate = pathname + search + hash;
  }
  return pattern.includes('*') ? matchesGlob(candidate, pattern) : candidate === pattern;
}

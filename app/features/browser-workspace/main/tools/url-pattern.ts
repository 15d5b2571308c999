/** "*" is any text without a slash, "**" any text at all. Takes its time once, whatever is asked. */
function matchesGlob(text: string, pattern: string): boolean {
  // The places in the text that the pattern can have come to so far.
  let places = Array.from({ length: text.length + 1 }, (_, place) => place === 0);
  for (const part of pattern.match(/\*+|[^*]/gs) ?? []) {
    const next = places.map(() => false);
    for (let place = 0; place <= text.length; place++) {
      const character = text[place - 1];
      if (part === character && part !== '*') next[place] = places[place - 1] === true;
      if (!part.startsWith('*')) continue;
      const goesOn = next[place - 1] === true && (part !== '*' || character !== '/');
      next[place] = places[place] === true || goesOn;
    }
    places = next;
  }
  return places.at(-1) === true;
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

/** The maximum nesting of JSON data. `JSON.stringify` fails if data is nested too deeply, and real data never is. */
const MAX_DEPTH = 500;

export class NestedTooDeeplyError extends Error {}

/** Parses JSON from outside. Throws an error if it is nested so deeply that it couldn't be converted back to text. */
export function parseUntrustedJson(text: string): unknown {
  const value: unknown = JSON.parse(text);
  let level: object[] = [[value]];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) throw new NestedTooDeeplyError();
    const nextLevel: object[] = [];
    for (const parent of level) {
      for (const member of Object.values(parent)) {
        if (typeof member === 'object' && member !== null) nextLevel.push(member);
      }
    }
    level = nextLevel;
  }
  return value;
}

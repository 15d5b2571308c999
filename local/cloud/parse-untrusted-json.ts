/** Nothing that people make is nested as deeply. JSON is written recursively, which fails at some depth. */
const DEEPEST = 500;

export class NestedTooDeeplyError extends Error {}

/** JSON from outside, which can be written again wherever it goes. */
export function parseUntrustedJson(text: string): unknown {
  const value: unknown = JSON.parse(text);
  let level: object[] = [[value]];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > DEEPEST) throw new NestedTooDeeplyError();
    const next: object[] = [];
    for (const parent of level) {
      for (const member of Object.values(parent)) {
        if (typeof member === 'object' && member !== null) next.push(member);
      }
    }
    level = next;
  }
  return value;
}

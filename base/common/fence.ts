/**
 * Notes what a longer operation rests on: its account, a generation, the object it works with. The
 * answer tells after each wait whether all of it still holds.
 */
export function createFence(...facts: (() => unknown)[]): () => boolean {
  const noted = facts.map((read) => read());
  return () => facts.every((read, place) => Object.is(read(), noted[place]));
}

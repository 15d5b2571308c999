const MAX_CACHED_CHARACTERS = 2_000_000;

/**
 * Creates a cache for rendered diagrams. Removes the oldest diagrams when all together have more characters than
 * `maxCharacters`.
 */
export function createDiagramCache(maxCharacters = MAX_CACHED_CHARACTERS) {
  const diagrams = new Map<string, string>();
  let size = 0;
  const drop = (key: string) => {
    const svg = diagrams.get(key);
    if (svg === undefined) return;
    diagrams.delete(key);
    size -= key.length + svg.length;
  };
  return {
    get: (key: string) => diagrams.get(key),
    set(key: string, svg: string) {
      drop(key);
      const needed = key.length + svg.length;
      if (needed > maxCharacters) return;
      diagrams.set(key, svg);
      size += needed;
      for (const oldest of diagrams.keys()) {
        if (size <= maxCharacters) break;
        drop(oldest);
      }
    },
  };
}

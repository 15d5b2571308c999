const BUDGET = 2_000_000;

/**
 * Creates a cache for rendered diagrams. When they exceed the budget, which is in characters, the oldest are removed.
 */
export function createDiagramCache(budget = BUDGET) {
  const kept = new Map<string, string>();
  let size = 0;
  const drop = (key: string) => {
    const svg = kept.get(key);
    if (svg === undefined) return;
    kept.delete(key);
    size -= key.length + svg.length;
  };
  return {
    get: (key: string) => kept.get(key),
    set(key: string, svg: string) {
      drop(key);
      const needed = key.length + svg.length;
      if (needed > budget) return;
      kept.set(key, svg);
      size += needed;
      for (const oldest of kept.keys()) {
        if (size <= budget) break;
        drop(oldest);
      }
    },
  };
}

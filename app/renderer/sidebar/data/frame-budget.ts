/** The time that updates may take per frame. */
const BUDGET_MS = 4;

/** Limits how long updates block the page. Once `isSpent` returns true, the caller has to wait for `nextFrame`. */
export function createFrameBudget() {
  let end = performance.now() + BUDGET_MS;
  return {
    isSpent: () => performance.now() >= end,
    async nextFrame(): Promise<void> {
      await new Promise<void>((resolve) => {
        // A hidden page has no animation frames.
        if (document.hidden) setTimeout(resolve);
        else requestAnimationFrame(() => resolve());
      });
      end = performance.now() + BUDGET_MS;
    },
  };
}

/** The time that updates may take per frame. */
const BUDGET_MS = 4;

/** Limits how long updates block the page. Once `isSpent` returns true, the caller has to wait for `nextFrame`. */
export function createFrameTimeBudget() {
  let deadline = performance.now() + BUDGET_MS;
  return {
    isSpent: () => performance.now() >= deadline,
    async nextFrame(): Promise<void> {
      await new Promise<void>((resolve) => {
        // Uses a timer if the page is hidden, because there are no animation frames then.
        if (document.hidden) setTimeout(resolve);
        else requestAnimationFrame(() => resolve());
      });
      deadline = performance.now() + BUDGET_MS;
    },
  };
}

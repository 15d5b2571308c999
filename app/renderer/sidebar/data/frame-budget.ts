/** What changes may take of one frame. */
const BUDGET_MS = 4;

/** Tells when the page has to draw before more is changed. */
export function createFrameBudget() {
  let end = performance.now() + BUDGET_MS;
  return {
    isSpent: () => performance.now() >= end,
    async nextFrame(): Promise<void> {
      await new Promise<void>((resolve) => {
        // A hidden page draws none.
        if (document.hidden) setTimeout(resolve);
        else requestAnimationFrame(() => resolve());
      });
      end = performance.now() + BUDGET_MS;
    },
  };
}

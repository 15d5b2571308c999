const BUDGET_MS = 4;

/**
 * Limits how long a series of updates may block the page. When `isSpent` returns true, call and await
 * `waitForNextFrame` before continuing.
 */
export function createFrameTimeBudget(): {
  isSpent(): boolean;
  waitForNextFrame(): Promise<void>;
} {
  let deadline = performance.now() + BUDGET_MS;
  return {
    isSpent: () => performance.now() >= deadline,
    async waitForNextFrame() {
      await new Promise<void>((resolve) => {
        // While the page is hidden, there are no animation frames, so a timer is used instead.
        if (document.hidden) setTimeout(resolve);
        else requestAnimationFrame(() => resolve());
      });
      deadline = performance.now() + BUDGET_MS;
    },
  };
}

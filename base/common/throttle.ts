/** Limits how often `work` runs: at most once every `stepMs` milliseconds, however often `ask` is called. */
export function createThrottle(stepMs: number, work: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    ask(): void {
      timer ??= setTimeout(() => {
        timer = undefined;
        work();
      }, stepMs);
    },
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}

/** Limits how often `work` runs: at most once every `intervalMs` milliseconds, however often `ask` is called. */
export function createThrottle(intervalMs: number, work: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    ask(): void {
      timer ??= setTimeout(() => {
        timer = undefined;
        work();
      }, intervalMs);
    },
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}

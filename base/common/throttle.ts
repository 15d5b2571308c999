/**
 * Limits how often `work` runs. Each call of `ask` requests a run, but there is at most one every `intervalMs`
 * milliseconds.
 */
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

/** However often it is asked for, the work is done in steps that far apart. */
export function inSteps(stepMs: number, work: () => void) {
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

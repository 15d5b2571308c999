export interface ChangesPerformanceEvent {
  scenario: 'cold-open' | 'repeat-open' | 'file-switch' | 'github-pr-diff';
  phase: 'git' | 'host' | 'render' | 'github';
  /** Identifies what was loaded: a checkout, one of its lists, or a pull request. */
  source: string;
  durationMs: number;
}

export const emitChangesPerformance = (detail: ChangesPerformanceEvent): void =>
  void window.dispatchEvent(new CustomEvent('vostrel:changes-performance', { detail }));

/**
 * Measures how long `load` takes, even if it fails, and dispatches a `vostrel:changes-performance` event with the
 * duration.
 */
export async function timeChangesLoad<Result>(
  facts: Omit<ChangesPerformanceEvent, 'durationMs'>,
  load: () => Promise<Result>,
): Promise<Result> {
  const start = performance.now();
  try {
    return await load();
  } finally {
    emitChangesPerformance({ ...facts, durationMs: performance.now() - start });
  }
}

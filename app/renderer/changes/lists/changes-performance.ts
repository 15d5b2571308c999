export interface ChangesPerformanceEvent {
  scenario: 'cold-open' | 'repeat-open' | 'file-switch' | 'github-pr-diff';
  phase: 'git' | 'host' | 'render' | 'github';
  /** The key of the checkout, or of one of its lists. */
  source: string;
  durationMs: number;
}

export const emitChangesPerformance = (detail: ChangesPerformanceEvent): void =>
  void window.dispatchEvent(new CustomEvent('vostrel:changes-performance', { detail }));

/**
 * Measures how long `load` takes, even if it fails, and reports the duration in a `vostrel:changes-performance` event.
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

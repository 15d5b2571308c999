export interface ChangesPerformanceEvent {
  scenario: 'cold-open' | 'repeat-open' | 'file-switch' | 'github-pr-diff';
  phase: 'git' | 'host' | 'render' | 'github';
  /** The checkout, or the list of it. */
  source: string;
  durationMs: number;
}

export const emitChangesPerformance = (detail: ChangesPerformanceEvent): void =>
  void window.dispatchEvent(new CustomEvent('vostrel:changes-performance', { detail }));

/** Tells how long a reading took, however it ended. */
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

import { withDeadline } from '../../base/common/deadline';

export interface QuitStep {
  name: string;
  /** A promise is waited for before the next step begins. */
  close: () => void | Promise<void>;
}

export interface QuitDeadlines {
  stepMs: number;
  allMs: number;
}

const DEADLINES: QuitDeadlines = { stepMs: 10_000, allMs: 20_000 };

/**
 * Closes the services one after the other. A step that fails or hangs ends the sequence: what
 * follows may rest on it, and a process without a window must not stay behind.
 */
export async function runQuitSequence(
  steps: readonly QuitStep[],
  deadlines = DEADLINES,
): Promise<void> {
  const start = performance.now();
  for (const { name, close } of steps) {
    const left = Math.max(0, deadlines.allMs - (performance.now() - start));
    try {
      const closing = close();
      if (closing) {
        const patience = Math.min(deadlines.stepMs, left);
        await withDeadline(
          () => closing,
          patience,
          `It did not end within ${Math.round(patience)} ms.`,
        );
      }
    } catch (error) {
      throw new Error(`Closing "${name}" failed.`, { cause: error });
    }
  }
}

import { withDeadline } from '../../../base/common/deadline';
import type { Built } from './create-services';
import type { Service } from './service';

export interface QuitDeadlines {
  serviceMs: number;
  allMs: number;
}

const DEADLINES: QuitDeadlines = { serviceMs: 10_000, allMs: 20_000 };

/**
 * Closes the services one after the other. One that fails or hangs keeps nothing from the others:
 * an agent that nobody ends would work on without its window.
 */
export async function closeServices<
  Entries extends { [Name in keyof Entries]: Service<unknown, never> },
>(
  entries: Entries,
  services: Built<Entries>,
  order: readonly (keyof Entries & string)[],
  deadlines = DEADLINES,
): Promise<void> {
  const start = performance.now();
  const failures: Error[] = [];
  for (const name of order) {
    const left = Math.max(0, deadlines.allMs - (performance.now() - start));
    const patience = Math.min(deadlines.serviceMs, left);
    try {
      const closing = entries[name].close?.(services[name]);
      if (!closing) continue;
      await withDeadline(
        () => closing,
        patience,
        `It did not end within ${Math.round(patience)} ms.`,
      );
    } catch (error) {
      failures.push(new Error(`Closing "${name}" failed.`, { cause: error }));
    }
  }
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'Several services failed to close.');
}

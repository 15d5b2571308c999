import { withDeadline } from '../../../base/common/deadline';
import type { CreatedServices } from './create-services';
import type { Service } from './service';

export interface QuitDeadlines {
  serviceMs: number;
  allMs: number;
}

const DEADLINES: QuitDeadlines = { serviceMs: 10_000, allMs: 20_000 };

/**
 * Closes the services one after another. If one of them fails or takes too long, still closes the others, so that no
 * agent continues to work after the application was closed.
 */
export async function closeApplicationServices<
  ServiceDefinitions extends { [Name in keyof ServiceDefinitions]: Service<unknown, never> },
>(
  serviceDefinitions: ServiceDefinitions,
  services: CreatedServices<ServiceDefinitions>,
  closingOrder: readonly (keyof ServiceDefinitions & string)[],
  deadlines = DEADLINES,
): Promise<void> {
  const start = performance.now();
  const failures: Error[] = [];
  for (const name of closingOrder) {
    const remainingMs = Math.max(0, deadlines.allMs - (performance.now() - start));
    const timeoutMs = Math.min(deadlines.serviceMs, remainingMs);
    try {
      const closing = serviceDefinitions[name].close?.(services[name]);
      if (!closing) continue;
      await withDeadline(
        () => closing,
        timeoutMs,
        `The service did not close within ${Math.round(timeoutMs)} ms.`,
      );
    } catch (error) {
      failures.push(new Error(`Closing "${name}" failed.`, { cause: error }));
    }
  }
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, 'Several services failed to close.');
}

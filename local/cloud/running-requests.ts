import type { MiddlewareHandler } from 'hono';
import { CloudError } from './service-module';

export const createServiceStoppingError = () =>
  new CloudError(
    503,
    'service_stopping',
    'Vostrel’s cloud service is restarting. Try again in a moment.',
    true,
  );

/**
 * Tracks the requests that are being handled, because they use the database until the end, even if their clients have
 * disconnected.
 */
export function createRequestTracker() {
  const running = new Set<Promise<void>>();
  let isClosing = false;

  const trackRequest: MiddlewareHandler = async (_c, next) => {
    if (isClosing) throw createServiceStoppingError();
    const request = next();
    running.add(request);
    try {
      await request;
    } finally {
      running.delete(request);
    }
  };

  return {
    trackRequest,
    refuseNewRequests(): void {
      isClosing = true;
    },
    async waitForRunningRequests(): Promise<void> {
      await Promise.allSettled(running);
    },
  };
}

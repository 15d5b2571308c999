import type { IncomingMessage } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';

const QUIET_MS = 3000;
/**
 * The longest time until the window counts as loaded. There must be a limit, because some windows never stop sending
 * requests, and others send none, for example before the user signs in.
 */
const LONGEST_MS = 60_000;

/** Finds out when the application's window has been loaded, by watching its requests. */
export function createWindowRequestTracker(): {
  recordRequest(request: IncomingMessage): void;
  waitUntilWindowLoaded(): Promise<void>;
} {
  const startedAt = performance.now();
  let lastRequestAt: number | null = null;
  return {
    recordRequest({ headers }) {
      // Counts only requests from browsers, which send this header. Node's `fetch` doesn't send it.
      if (headers['sec-fetch-site']) lastRequestAt = performance.now();
    },
    async waitUntilWindowLoaded() {
      for (;;) {
        const now = performance.now();
        if (lastRequestAt !== null && now - lastRequestAt >= QUIET_MS) return;
        if (now - startedAt >= LONGEST_MS) return;
        await wait(QUIET_MS / 10, undefined, { ref: false });
      }
    },
  };
}

import type { IncomingMessage } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';

const QUIET_MS = 3000;
/** Some windows ask again and again, and others nothing at all, as before the sign-in. */
const LONGEST_MS = 60_000;

/** Tells by what the application asks whether its window is still being drawn. */
export function watchWindowRequests() {
  const begun = performance.now();
  let askedAt: number | null = null;
  return {
    note({ headers }: IncomingMessage): void {
      // Only pages say so. All other programs ask long before there is a window.
      if (headers['sec-fetch-mode']) askedAt = performance.now();
    },
    async waitUntilLoaded(): Promise<void> {
      for (;;) {
        const now = performance.now();
        if (askedAt !== null && now - askedAt >= QUIET_MS) return;
        if (now - begun >= LONGEST_MS) return;
        await wait(QUIET_MS / 10, undefined, { ref: false });
      }
    },
  };
}

import { setTimeout as delay } from 'node:timers/promises';

/** `waitUntilFirstWindowLoaded` stops waiting this many milliseconds after the process has started. */
const LONGEST_START_MS = 5000;

/** The longest time that `waitForBrowserStart` waits for the browser. */
const LONGEST_LAUNCH_MS = 1000;

let resolveLaunched = () => {};
const launched = new Promise<void>((resolve) => {
  resolveLaunched = resolve;
});

/** Records that the browser for the first window has been started. */
export const markBrowserStarted = () => resolveLaunched();

/**
 * Waits until the browser process has been launched, for at most a second. Use it to postpone work that would delay the
 * launch, but can run while the launched browser is loading.
 */
export const waitForBrowserStart = (): Promise<void> =>
  Promise.race([launched, delay(LONGEST_LAUNCH_MS, undefined, { ref: false })]);

let resolveFirstPageLoaded = () => {};
const firstPageLoaded = new Promise<void>((resolve) => {
  resolveFirstPageLoaded = resolve;
});

/** Records that the first page has been loaded. */
export const markFirstWindowLoaded = () => resolveFirstPageLoaded();

/**
 * Waits until the first page has been loaded, for at most five seconds after the process began. Use it to
 * postpone work that the first page doesn't need, so that the page gets the processor time.
 */
export async function waitUntilFirstWindowLoaded(): Promise<void> {
  const remainingMs = LONGEST_START_MS - process.uptime() * 1000;
  if (remainingMs > 0)
    await Promise.race([firstPageLoaded, delay(remainingMs, undefined, { ref: false })]);
}

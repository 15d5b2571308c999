import { setTimeout as delay } from 'node:timers/promises';

/** A start without a window, or with one that cannot load, ends by itself. */
const LONGEST_START_MS = 5000;

/** As long may it take until the browser is started. */
const LONGEST_LAUNCH_MS = 1000;

let endLaunch = () => {};
const launched = new Promise<void>((resolve) => {
  endLaunch = resolve;
});

/** The browser that shows the first window has been started. */
export const markLaunched = () => endLaunch();

/** Nothing that can as well be done beside the browser's own start may come before it. */
export const afterLaunch = (): Promise<void> =>
  Promise.race([launched, delay(LONGEST_LAUNCH_MS, undefined, { ref: false })]);

let endStart = () => {};
const ended = new Promise<void>((resolve) => {
  endStart = resolve;
});

/** The first page stands in its window. */
export const markStartEnded = () => endStart();

/** What the first picture can do without waits until it is there: it needs the processor more. */
export async function afterStart(): Promise<void> {
  const left = LONGEST_START_MS - process.uptime() * 1000;
  if (left > 0) await Promise.race([ended, delay(left, undefined, { ref: false })]);
}

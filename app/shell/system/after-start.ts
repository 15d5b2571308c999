import { setTimeout as delay } from 'node:timers/promises';

/** A start without a window, or with one that cannot load, ends by itself. */
const LONGEST_START_MS = 5000;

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

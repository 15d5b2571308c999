import { setTimeout as delay } from 'node:timers/promises';

const START_MS = 1000;

/** What the first picture can do without waits until it is there: it needs the processor more. */
export function afterStart(): Promise<void> {
  const left = START_MS - process.uptime() * 1000;
  return left > 0 ? delay(left, undefined, { ref: false }) : Promise.resolve();
}

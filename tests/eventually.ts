import { vi } from 'vitest';

/** As long as a test may take on a busy machine: whoever waits goes on as soon as it can. */
export const WAIT = { timeout: 100_000, interval: 20 };

/** Waits until a check holds; its own default is a second. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, WAIT);

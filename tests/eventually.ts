import { vi } from 'vitest';

/** Waits until a check holds, for as long as a test may take; its own default is a second. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, { timeout: 50_000, interval: 20 });

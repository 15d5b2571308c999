import { vi } from 'vitest';
import { STEP_TIMEOUT_MS } from './step-timeout';

export const WAIT = { timeout: STEP_TIMEOUT_MS, interval: 20 };

/** Waits until a check succeeds, with a longer timeout than Vitest's default of one second. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, WAIT);

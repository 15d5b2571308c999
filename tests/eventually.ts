import { vi } from 'vitest';
import { STEP_TIMEOUT_MS } from './step-timeout';

export const WAIT = { timeout: STEP_TIMEOUT_MS, interval: 20 };

/** Waits until a check holds; its own default is a second. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, WAIT);

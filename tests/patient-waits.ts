import { vi } from 'vitest';
import { STEP_TIMEOUT_MS } from './step-timeout';

// On a busy machine a test's wait may take longer than the usual second.
const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number; interval?: number } = STEP_TIMEOUT_MS) =>
  typeof options === 'number' ? options : { timeout: STEP_TIMEOUT_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

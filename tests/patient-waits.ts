import { vi } from 'vitest';
import { PATIENCE_MS } from './patience';

// On a busy machine a test's wait may take longer than the usual second.
const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number; interval?: number } = PATIENCE_MS) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

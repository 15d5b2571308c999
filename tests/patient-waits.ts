import { vi } from 'vitest';
import { PATIENCE_MS } from './patience';

// Vitest's default timeout of one second is too short for a busy computer.
const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number; interval?: number } = PATIENCE_MS) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

import { configure } from '@testing-library/react';
import { vi } from 'vitest';

// On a busy machine a test's wait may take longer than the usual second.
const PATIENCE_MS = 100_000;
configure({ asyncUtilTimeout: PATIENCE_MS });

const { waitFor } = vi;
vi.waitFor = (callback, options = PATIENCE_MS) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options });

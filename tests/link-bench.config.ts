import { defineConfig } from 'vitest/config';

/** The benchmark drives the application as tests do, and needs what they run in. */
export default defineConfig({
  test: { include: ['tests/link-bench.ts'], testTimeout: 300_000, reporters: [] },
});

import { defineConfig } from 'vitest/config';

/** These benchmarks drive the application as tests do, and need what they run in. */
export default defineConfig({
  test: {
    globalSetup: 'tests/own-home.ts',
    include: [
      'tests/{link,credentials,projects,first-send,task-log,open-chat,page-tokens,agent-day}-bench.ts',
    ],
    testTimeout: 300_000,
    reporters: [],
  },
});

import { defineConfig } from 'vitest/config';

/** These benchmarks, and the picture of the window, drive the application as tests do. */
export default defineConfig({
  test: {
    globalSetup: ['tests/own-home.ts', 'tests/sample-pages.ts'],
    include: [
      'tests/{link,credentials,projects,first-send,task-log,open-chat,page-tokens,agent-day,rest}-bench.ts',
      'tests/{chat,composer,window,shift,settings,board,kit,changes}-bench.mjs',
      'tests/window-picture.ts',
    ],
    // They would take the processors from each other.
    fileParallelism: false,
    testTimeout: 900_000,
    // Some leave tens of thousands of files behind.
    hookTimeout: 120_000,
    reporters: [],
  },
});

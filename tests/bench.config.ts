import { defineConfig } from 'vitest/config';

/** Runs the benchmarks that control the window with Playwright, and takes the README's screenshots. */
export default defineConfig({
  test: {
    globalSetup: ['tests/own-home.ts', 'tests/sample-pages.ts'],
    include: [
      'tests/{link,credentials,projects,first-send,task-log,open-chat,page-tokens,agent-day,rest}-bench.ts',
      'tests/{chat,composer,window,shift,settings,board,kit,changes}-bench.mjs',
      'tests/window-picture.ts',
    ],
    // Runs one benchmark at a time, because simultaneous ones would affect each other.
    fileParallelism: false,
    testTimeout: 900_000,
    // Allows more time than the default, because some benchmarks remove tens of thousands of files in their hooks.
    hookTimeout: 120_000,
    reporters: [],
  },
});

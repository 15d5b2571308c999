import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { SlowestFirstSequencer } from './tests/slowest-first.ts';
import { STEP_TIMEOUT_MS } from './tests/step-timeout.ts';

/** Replaces the default time limit of one second, which is too short on a busy computer. */
const expect = { poll: { timeout: STEP_TIMEOUT_MS } };

export default defineConfig({
  test: {
    globalSetup: 'tests/own-home.ts',
    // Shows only what failed tests have logged.
    silent: 'passed-only',
    sequence: { sequencer: SlowestFirstSequencer },
    // The simulated browser windows of finished tests stay in memory. Above this limit, Vitest runs the remaining tests
    // in a new process.
    vmMemoryLimit: '1GB',
    // Most tests start other programs. More workers would make each step much slower, and save no time in total. With a
    // single worker, Vitest would run all tests of the window in the same simulated window, where they affect each other.
    maxWorkers: Math.max(2, Math.round(availableParallelism() / 2)),
    projects: [
      {
        test: {
          name: 'unit',
          environment: 'node',
          include: ['{app,base,local,scripts,vostrel-sidecar-runtime}/**/*.test.ts'],
          exclude: ['app/renderer/**', 'app/bridge/**', '**/node_modules/**'],
          setupFiles: ['tests/patient-waits.ts', 'tests/use-program-launcher.ts'],
          // Some tests start hundreds of processes, which takes long on a busy computer.
          testTimeout: 6 * STEP_TIMEOUT_MS,
          hookTimeout: 3 * STEP_TIMEOUT_MS,
          expect,
        },
      },
      {
        test: {
          name: 'window',
          environment: 'jsdom',
          // Loads jsdom once for many test files, which still have separate windows and modules.
          pool: 'vmForks',
          include: ['app/{renderer,bridge}/**/*.test.{ts,tsx}'],
          setupFiles: [
            'tests/patient-waits.ts',
            'app/renderer/test-timeouts.ts',
            'app/renderer/test-window.ts',
            'app/renderer/test-workers.ts',
          ],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect,
        },
      },
      {
        // Tests the built application from outside, with real services and a real browser.
        test: {
          name: 'application',
          environment: 'node',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/sample-pages.ts',
          setupFiles: ['tests/patient-waits.ts', 'tests/use-program-launcher.ts'],
          testTimeout: 6 * STEP_TIMEOUT_MS,
          hookTimeout: 3 * STEP_TIMEOUT_MS,
          expect,
        },
      },
    ],
  },
});

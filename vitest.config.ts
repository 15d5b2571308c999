import { defineConfig } from 'vitest/config';
import { LongestFirst } from './tests/longest-first.ts';
import { PATIENCE_MS } from './tests/patience.ts';

/** Its own second is soon over on a busy machine. */
const expect = { poll: { timeout: PATIENCE_MS } };

export default defineConfig({
  test: {
    globalSetup: 'tests/own-home.ts',
    sequence: { sequencer: LongestFirst },
    // Windows that are gone leave something behind in their process: a new one takes over then.
    vmMemoryLimit: '1GB',
    // Most start programs of their own: more of them take as long in all, but each step takes far longer.
    maxWorkers: '50%',
    projects: [
      {
        test: {
          name: 'unit',
          environment: 'node',
          include: ['{app,base,local,scripts,vostrel-sidecar-runtime}/**/*.test.ts'],
          exclude: ['app/renderer/**', 'app/bridge/**', '**/node_modules/**'],
          setupFiles: ['tests/patient-waits.ts', 'tests/launch-programs.ts'],
          // Some start hundreds of processes, which takes its time on a busy machine.
          testTimeout: 6 * PATIENCE_MS,
          hookTimeout: 3 * PATIENCE_MS,
          expect,
        },
      },
      {
        test: {
          name: 'window',
          environment: 'jsdom',
          // Loads jsdom once for many files, each of which has a window and modules of its own all the same.
          pool: 'vmForks',
          include: ['app/{renderer,bridge}/**/*.test.{ts,tsx}'],
          setupFiles: [
            'tests/patient-waits.ts',
            'app/renderer/test-patience.ts',
            'app/renderer/test-window.ts',
            'app/renderer/test-workers.ts',
          ],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect,
        },
      },
      {
        // Drives the built application, the real services and a real browser from outside.
        test: {
          name: 'application',
          environment: 'node',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/sample-pages.ts',
          setupFiles: ['tests/patient-waits.ts', 'tests/launch-programs.ts'],
          // Some start it a dozen times, and on a busy machine each step may take its whole patience.
          testTimeout: 6 * PATIENCE_MS,
          hookTimeout: 3 * PATIENCE_MS,
          expect,
        },
      },
    ],
  },
});

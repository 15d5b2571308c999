/*
 * Checks that stopping a collector leaves no processes behind, and how long the pauses before
 * restarts are. The first test runs a real script in a temporary folder and finds its processes by
 * the script's path.
 */
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { eventually } from '../../../tests/eventually';
import { findProcesses } from '../../../tests/find-processes';
import { CollectorProcess } from './collector-process';
import { getLogCollectorRestartDelayMs } from './diagnostics-runtime';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'collector-process-'));
});
afterEach(() => removeFolderWithRetries(folder));

it('stopping a log collector that ignores SIGTERM kills it and its child processes', async () => {
  const script = join(folder, 'deaf.mjs');
  // The script starts one copy of itself, and the argument `second` keeps that copy from starting
  // another, so there are exactly two processes.
  await writeFile(
    script,
    `import { spawn } from 'node:child_process';
     process.on('SIGTERM', () => {});
     if (process.argv[2] !== 'second') spawn(process.execPath, [import.meta.filename, 'second']);
     setInterval(() => {}, 1000);`,
  );
  const collector = new CollectorProcess(
    script,
    { executable: process.execPath, environment: {} },
    { logFolder: '', storageFolder: '', relayPort: 1, relayToken: '', expiresAt: 0 },
  );
  await eventually(async () => expect(await findProcesses(script)).toHaveLength(2));
  // A process can be listed before its SIGTERM handler is registered; the pause gives it time to
  // do so.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await collector.stop(200);
  await eventually(async () => expect(await findProcesses(script)).toEqual([]));
});

it('the pause before restarting a log collector doubles up to one minute', () => {
  const pauses = [0, 1, 2, 3, 4, 5, 6, 7].map(getLogCollectorRestartDelayMs);
  // The fifth restart index gives 1000 × 2^5 = 32,000; the sixth would give 64,000 and is capped
  // at 60,000.
  expect(pauses).toEqual([1000, 2000, 4000, 8000, 16_000, 32_000, 60_000, 60_000]);
});

// Measures how many times longer the main process takes to print a line if the line is also recorded for diagnostics.
// The lines are written to a file, as they are when the application is started with `npm start`.
import { Console } from 'node:console';
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import { DiagnosticsHarness } from '../app/main/diagnostics/diagnostics-harness';

const ROUNDS = 30;
const LINES = 2000;

const folder = mkdtempSync(join(tmpdir(), 'log-bench-'));
const file = openSync(join(folder, 'application.log'), 'w');
const printer = () =>
  new Console(
    new Writable({
      write(line: Buffer, _encoding, done) {
        writeSync(file, line);
        done();
      },
    }),
  );

function timeLines(output: Console): number {
  const begun = performance.now();
  for (let line = 0; line < LINES; line++) {
    output.info('[bench] The runtime is ready', { line, folder, phase: 'ready' });
  }
  return performance.now() - begun;
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

const bare = printer();
const captured = printer();
const harness = new DiagnosticsHarness(folder, captured);
const times = { bare: [] as number[], captured: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  times.bare.push(timeLines(bare));
  times.captured.push(timeLines(captured));
  // Waits until all lines are saved, because the store drops lines if too many are waiting for a slow disk.
  await harness.store.flush();
}
await harness.dispose();
closeSync(file);
rmSync(folder, { recursive: true });
console.log(`log-ratio\t${(median(times.captured) / median(times.bare)).toFixed(2)}\tx`);

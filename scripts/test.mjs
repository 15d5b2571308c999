// Everything that must hold: `npm test`, and `npm test -- app/shell` for the tests of one place.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const tool = (name) => join(root, 'node_modules', '.bin', name);

const CHECKS = [
  { title: 'Build', command: [process.execPath, 'scripts/build.mjs'] },
  { title: 'Types of the main process', command: [tool('tsc'), '-p', 'tsconfig.node.json'] },
  { title: 'Types of the window', command: [tool('tsc'), '-p', 'tsconfig.window.json'] },
  { title: 'Types of its tests', command: [tool('tsc'), '-p', 'tsconfig.window-tests.json'] },
  { title: 'Lint and format', command: [tool('biome'), 'check', '--diagnostic-level=error', '.'] },
  { title: 'Imports', command: [process.execPath, 'scripts/check-imports.mjs'] },
];

const run = ([program, ...parameters]) =>
  spawnSync(program, parameters, {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32' && program !== process.execPath,
  }).status === 0;

setUp({ withTests: true });

const failed = [];
for (const { title, command } of CHECKS) {
  const start = performance.now();
  const isGood = run(command);
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  console.log(`${title}: ${isGood ? 'good' : 'FAILED'} (${seconds} s)`);
  if (!isGood) failed.push(title);
}
if (failed.length > 0) {
  console.log(`The tests run all the same, but this run has failed: ${failed.join(', ')}.`);
}
// Last, so that the output ends with its summary.
const isTested = run([tool('vitest'), 'run', ...process.argv.slice(2)]);
process.exitCode = isTested && failed.length === 0 ? 0 : 1;

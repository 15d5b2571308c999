// `npm test` runs all checks and all tests. `npm test -- app/shell` runs all checks, but only the tests in `app/shell`.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installRequirements } from './setup.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const tool = (name) => join(root, 'node_modules', '.bin', name);

const CHECKS = [
  { title: 'Build', command: [process.execPath, 'scripts/build.mjs'] },
  { title: 'Type check (main process)', command: [tool('tsc'), '-p', 'tsconfig.node.json'] },
  { title: 'Type check (window)', command: [tool('tsc'), '-p', 'tsconfig.window.json'] },
  {
    title: 'Type check (window tests)',
    command: [tool('tsc'), '-p', 'tsconfig.window-tests.json'],
  },
  { title: 'Lint and format', command: [tool('biome'), 'check', '--diagnostic-level=error', '.'] },
  { title: 'Imports', command: [process.execPath, 'scripts/check-imports.mjs'] },
];

const run = ([program, ...parameters]) =>
  spawnSync(program, parameters, {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32' && program !== process.execPath,
  });

installRequirements({ withTests: true });

const failed = [];
for (const { title, command } of CHECKS) {
  const start = performance.now();
  const isGood = run(command).status === 0;
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  console.log(`${title}: ${isGood ? 'passed' : 'FAILED'} (${seconds} s)`);
  if (!isGood) failed.push(title);
}
if (failed.length > 0) {
  console.log(`These checks failed: ${failed.join(', ')}. Running the tests anyway.`);
}
// Runs the tests last, so that the output ends with their summary.
const tests = [tool('vitest'), 'run', ...process.argv.slice(2)];
let { status, signal, error } = run(tests);
if (signal || status > 128) {
  console.log(
    `The tests were stopped by ${signal ?? `signal ${status - 128}`}. Running them again.`,
  );
  ({ status, signal, error } = run(tests));
}
if (status !== 0) console.log(`The tests failed (${signal ?? error ?? `exit code ${status}`}).`);
process.exitCode = status === 0 && failed.length === 0 ? 0 : 1;

// Measures how quickly the window displays guest pages. `npm run bench:shell` also runs this.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');
/**
 * Both builds write here, so the benchmark and the page scripts it needs end up side by side.
 */
const folder = join(root, 'dist', 'bench', 'guests');
const common = { bundle: true, absWorkingDir: root, outdir: folder, logLevel: 'warning' };
// Packages stay external here and are loaded from node_modules at run time, while the browser
// build below must contain everything.
await build({
  ...common,
  entryPoints: { bench: 'tests/guest-program/bench.ts' },
  platform: 'node',
  format: 'esm',
  packages: 'external',
});
await build({
  ...common,
  entryPoints: {
    'page/window': 'app/shell/page/window.ts',
    'page/guest-element': 'app/shell/page/guest-element.ts',
    'page/guest': 'app/shell/page/guest.ts',
  },
  platform: 'browser',
  format: 'iife',
});
const child = spawn(
  process.execPath,
  [join(folder, 'bench.js'), join(root, 'tests/guest-program/interface')],
  { stdio: 'inherit' },
);
const [code] = await once(child, 'exit');
// Passes a failure on to the caller. A child ended by a signal has the code null, which counts as
// a failure too.
if (code !== 0) process.exitCode = 1;

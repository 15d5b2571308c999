// `npm run bench:shell`: builds the window and a benchmark program, and runs this program. Then runs `guest-bench.mjs`
// and `browser-bench.mjs`.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { build as bundle } from 'esbuild';
import { build, outputFolder } from '../scripts/build.mjs';
import { openDisplay } from './display.mjs';

const root = join(import.meta.dirname, '..');
const folder = join(root, 'dist', 'bench', 'shell');

await build(['proto', 'window']);
const common = { bundle: true, absWorkingDir: root, outdir: folder, logLevel: 'warning' };
await bundle({
  ...common,
  entryPoints: { bench: 'tests/shell-program/bench.ts' },
  platform: 'node',
  format: 'esm',
  packages: 'external',
});
await bundle({
  ...common,
  entryPoints: {
    bridge: 'tests/shell-program/bridge.ts',
    'page/window': 'app/shell/page/window.ts',
  },
  platform: 'browser',
  format: 'iife',
});
const closeDisplay = await openDisplay();
const child = spawn(process.execPath, [join(folder, 'bench.js'), join(outputFolder, 'renderer')], {
  stdio: 'inherit',
});
[process.exitCode] = await once(child, 'exit');
await import('./guest-bench.mjs');
await import('./browser-bench.mjs');
closeDisplay();

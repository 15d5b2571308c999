// Measures how long the browser tools of agents block the main process. `npm run bench:shell` also runs this.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { build } from 'esbuild';
import { bundlePageScriptForAgentTools } from '../scripts/build.mjs';

const root = join(import.meta.dirname, '..');
const folder = join(root, 'dist', 'bench', 'browser');
const common = { bundle: true, absWorkingDir: root, outdir: folder, logLevel: 'warning' };
// The alias turns the package name into a relative path, so esbuild bundles that source, although
// `packages: 'external'` leaves other packages to be loaded at run time.
await build({
  ...common,
  entryPoints: { bench: 'tests/browser-program/bench.ts' },
  platform: 'node',
  format: 'esm',
  packages: 'external',
  alias: { 'vostrel-sidecar-runtime': './vostrel-sidecar-runtime' },
});
// These scripts run inside pages, so each becomes a self-contained `iife` file. They must go into
// the same folder as `bench.js`, because the bench passes its own folder to `openBrowser` as the
// place to find them.
await build({
  ...common,
  entryPoints: {
    'browser-guest': 'app/features/browser-workspace/guest/guest-script.ts',
    'page/window': 'app/shell/page/window.ts',
    'page/guest-element': 'app/shell/page/guest-element.ts',
    'page/guest': 'app/shell/page/guest.ts',
  },
  platform: 'browser',
  format: 'iife',
});
await bundlePageScriptForAgentTools(folder);
const child = spawn(
  process.execPath,
  [join(folder, 'bench.js'), join(root, 'tests/guest-program/interface')],
  { stdio: 'inherit' },
);
const [code] = await once(child, 'exit');
// A child that was killed by a signal has the code `null`, which also counts as a failure here.
if (code !== 0) process.exitCode = 1;

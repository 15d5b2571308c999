// Builds what the application runs: `node scripts/build.mjs [target …]`, all targets without a name.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
export const outputFolder = join(root, 'dist', 'release');

function run(command, args) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] });
    child.on('error', reject);
    child.on('exit', (code) =>
      code === 0
        ? resolve()
        : reject(new Error(`${command} ${args.join(' ')} ended with code ${code}`)),
    );
  });
}

const tool = (name) => join(root, 'node_modules', '.bin', name);

/** Scripts that run in Node.js; packages stay outside the bundle. */
async function bundleNode(entries) {
  const { build } = await import('esbuild');
  await build({
    absWorkingDir: root,
    entryPoints: entries,
    outdir: outputFolder,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    // The workspace package is our own source, not an installed one.
    alias: { 'vostrel-sidecar-runtime': join(root, 'vostrel-sidecar-runtime') },
    sourcemap: true,
    loader: { '.png': 'dataurl' },
    logLevel: 'warning',
  });
}

/** Scripts that the shell puts into pages: one self-contained file each. */
async function bundlePage(entries) {
  const { build } = await import('esbuild');
  await build({
    absWorkingDir: root,
    entryPoints: entries,
    outdir: outputFolder,
    bundle: true,
    platform: 'browser',
    format: 'iife',
    target: 'chrome120',
    logLevel: 'warning',
  });
}

function present(entries) {
  return Object.fromEntries(
    Object.entries(entries).filter(([, file]) => existsSync(join(root, file))),
  );
}

const targets = {
  async proto() {
    const { generate } = await import('../vostrel-sidecar-runtime/proto/generate.mjs');
    await generate();
  },
  async main() {
    await bundleNode(present({ 'main/main': 'app/main/main.ts' }));
    await bundlePage(
      present({
        'main/bridge': 'app/bridge/bridge.ts',
        'main/page/window': 'app/shell/page/window.ts',
        'main/page/guest-element': 'app/shell/page/guest-element.ts',
      }),
    );
  },
  async local() {
    await bundleNode(
      present({
        'local/cloud': 'local/cloud/main.ts',
        'local/agent-runtime': 'local/agent-runtime/main.ts',
      }),
    );
    // The application starts it by its path alone.
    await chmod(join(outputFolder, 'local', 'agent-runtime.js'), 0o755);
  },
  async window() {
    await run(tool('vite'), [
      'build',
      '--config',
      'app/renderer/vite.config.ts',
      '--logLevel',
      'warn',
    ]);
  },
};

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const names = process.argv.slice(2);
  for (const name of names.length > 0 ? names : Object.keys(targets)) {
    const target = targets[name];
    if (!target) {
      console.error(`No build target "${name}". Targets: ${Object.keys(targets).join(', ')}.`);
      process.exit(1);
    }
    await target();
  }
}

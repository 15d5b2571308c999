// Measures the delay that the application adds to the start of a development server. Also measures how long a server
// that prints 20 MB blocks the main process.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { PreviewConfig } from '../app/features/browser-workspace/contract/previews';
import { availablePort } from '../app/features/browser-workspace/main/previews/server/preview-port-conflicts';
import { PreviewRuntimeManager } from '../app/features/browser-workspace/main/previews/server/preview-runtime-manager';
import { measureTime, median } from './large-project';

const ROUNDS = 9;
const LOG_ROUNDS = 5;
const VITE = join(process.cwd(), 'node_modules/vite/bin/vite.js');
/** A server that prints a long log, in which every hundredth line contains a secret. */
const PRINTER = `
const line = (place) => 'GET /articles/a-long-way-home.html?page=' + place + ' 200 in 12 ms'
  + (place % 100 ? '' : ' for secret%20number-' + (place % 48)) + '\\n';
let left = 20_000_000;
const print = () => {
  while (left > 0) {
    const text = Array.from({ length: 500 }, (_, place) => line(left + place)).join('');
    left -= text.length;
    if (!process.stdout.write(text)) return process.stdout.once('drain', print);
  }
  process.stdout.write('That was all\\n');
};
require('node:http').createServer((request, response) => {
  response.end();
  if (request.url === '/print') print();
}).listen(Number(process.argv[1]), '127.0.0.1');
`;

const folder = await realpath(await mkdtemp(join(tmpdir(), 'previews-bench-')));
await writeFile(join(folder, 'index.html'), '<title>Shop</title>');
await writeFile(join(folder, 'vite.config.mjs'), "export default { cacheDir: '.cache' };");
/**
 * The newest log line from the latest state change. `longestBlock` polls it to see that the
 * printer has finished.
 */
let lastLine = '';
const manager = new PreviewRuntimeManager({
  onStateChanged(_, { logsTail }) {
    lastLine = logsTail.at(-1) ?? '';
  },
});

/**
 * Picks the port first, because the arguments and the expected address must both contain it.
 */
async function recipe(args: (port: string) => string[]): Promise<PreviewConfig> {
  const port = await availablePort(0);
  return {
    version: 1,
    cwd: folder,
    command: process.execPath,
    args: args(String(port)),
    expectedUrl: `http://127.0.0.1:${port}/`,
    readinessCheck: { type: 'http' },
  };
}
/**
 * Both ways of starting use this recipe, so they run the same command and differ only in who
 * starts it.
 */
const viteRecipe = () => recipe((port) => [VITE, '--host', '127.0.0.1', '--port', port]);

async function startBare(): Promise<number> {
  const { command, args, cwd, expectedUrl } = await viteRecipe();
  let server: ReturnType<typeof spawn> | undefined;
  const time = await measureTime(async () => {
    server = spawn(command, args, { cwd, stdio: 'ignore' });
    // Until the server listens, `fetch` rejects, which counts as no answer. The loop then tries
    // again after 5 ms, so the pause adds little to the measured time.
    for (;;) {
      const answer = await fetch(expectedUrl).catch(() => null);
      await answer?.text();
      if (answer?.ok) return;
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  });
  if (server) {
    // Listens before the kill so that the exit can't be missed. Waiting for it keeps the old
    // server from slowing down the next measurement.
    const ended = once(server, 'exit');
    server.kill();
    await ended;
  }
  return time;
}

async function startPreview(): Promise<number> {
  const wanted = await viteRecipe();
  const time = await measureTime(async () => {
    // A failed start must throw, or its duration would count as a measurement. Stopping happens
    // outside the measured function.
    const { phase, lastError } = await manager.run('vite', wanted);
    if (phase !== 'running') throw new Error(lastError ?? phase);
  });
  await manager.stop('vite');
  return time;
}

async function longestBlock(): Promise<number> {
  // With `-e` there is no script path, so the port is `process.argv[1]` in the printer.
  const { expectedUrl } = await manager.run('log', await recipe((port) => ['-e', PRINTER, port]));
  // Enabled only once the server runs, so that its start doesn't count. The printer ends its
  // response before it prints, so the wait for the last line covers the log.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await fetch(`${expectedUrl}print`);
  while (lastLine !== 'That was all') await new Promise((resolve) => setTimeout(resolve, 5));
  delay.disable();
  await manager.stop('log');
  // The histogram counts in nanoseconds: 12,500,000 becomes 12.5 ms.
  return delay.max / 1e6;
}

const bare: number[] = [];
const previews: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  bare.push(await startBare());
  previews.push(await startPreview());
}
// Medians of 330 ms and 300 ms would print 1.10.
console.log(`preview-start-ratio\t${(median(previews) / median(bare)).toFixed(2)}\tx`);

// Must come before the first `longestBlock`, under the same name `log`. The printer writes these
// values with `%20` in place of the space: place 200 gives `secret%20number-8`, because 200 % 48
// is 8.
manager.setSensitiveValues(
  'log',
  Array.from({ length: 48 }, (_, place) => `secret number-${place}`),
);
const blocks: number[] = [];
for (let round = 0; round < LOG_ROUNDS; round++) blocks.push(await longestBlock());
console.log(`preview-log-longest-block\t${median(blocks).toFixed(1)}\tms`);
await rm(folder, { recursive: true });

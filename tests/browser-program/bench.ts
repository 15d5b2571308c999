/** Measures how long the main process is blocked while an agent reads a large page. */
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openBrowser } from './browser';

const READINGS = 20;
/**
 * The planned time between two runs of the timer. It's subtracted from each measured gap, so that
 * only the delay counts.
 */
const TURN_MS = 2;
const ROWS = 5000;

/**
 * Gives neighbouring rows different colours. The hue starts again after 360 rows, so row 361 has
 * the hue 1.
 */
const PAGE = `<!doctype html><title>Rows</title>${Array.from(
  { length: ROWS },
  (_, row) => `<p style="color: hsl(${row % 360} 80% 40%)"><a href="#${row}">Row ${row}</a></p>`,
).join('')}`;

/** Returns how long this thread has waited for a processor so far, because other programs were using it. */
const waitedMs = () => Number(readFileSync('/proc/self/schedstat', 'utf8').split(' ')[1]) / 1e6;

const [, , interfaceFolder = ''] = process.argv;
const userDataFolder = await mkdtemp(join(tmpdir(), 'browser-bench-'));
/**
 * With port 0, the system chooses a free port, which is read from `address()` once the server
 * listens.
 */
const site = createServer((_request, response) => {
  response.setHeader('Content-Type', 'text/html; charset=utf-8');
  response.end(PAGE);
}).listen(0, '127.0.0.1');
await once(site, 'listening');
const { port } = site.address() as AddressInfo;

const { application, call } = await openBrowser(
  import.meta.dirname,
  interfaceFolder,
  userDataFolder,
);
await call('browser_navigate', { url: `http://localhost:${port}/` });
// Reads the page once before the timer starts, so that work which only the first reading needs
// isn't measured.
await call('browser_snapshot', { timeout_ms: 10_000 });

let longest = 0;
let last = { at: performance.now(), waited: waitedMs() };
const watch = setInterval(() => {
  const now = { at: performance.now(), waited: waitedMs() };
  // For example, if 50 ms passed since the last run and the thread waited 10 ms of them for a
  // processor, the block lasted 50 - 2 - 10 = 38 ms.
  longest = Math.max(longest, now.at - last.at - TURN_MS - (now.waited - last.waited));
  last = now;
}, TURN_MS);
for (let reading = 0; reading < READINGS; reading++) {
  const { success, imageWidth } = await call('browser_snapshot', { timeout_ms: 10_000 });
  // A reading that fails or lacks a picture does less work, and would make the result look better
  // than it is.
  if (!success || !imageWidth) throw new Error('The page could not be read.');
}
clearInterval(watch);
console.log(['snapshot-longest-block', longest.toFixed(1), 'ms'].join('\t'));

site.close();
// Waits for the exit to remove the folder, because the browser keeps its data there. An exit
// handler can't await anything, so this uses the synchronous function.
process.on('exit', () => rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 5 }));
application.exit(0);

/** Measures how quickly the window displays the changes of a guest page. */
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { mkdtemp, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import type { GuestContents, PageContents } from '../../app/shell';
import { openShell } from '../open-shell';

const ROUNDS = 5;
const KEYS = 30;
/**
 * Allows only the interface's own files as scripts and styles. The benchmark therefore injects its
 * observer through `evaluate` instead of a script element.
 */
const RELEASE_POLICY = "default-src 'self'; script-src 'self'; style-src 'self'";

/**
 * The script moves the box by 4 px in each animation frame, and only the displayed position wraps
 * at 900. `step` itself keeps growing, so `step / 4` is the number of frames: after 225 frames,
 * `step` is 900 and the box is back at 0. `step` has to stay a global variable, because `rateOf`
 * reads it from outside the script.
 */
const MOVING = `<!doctype html><title>Moving</title>
<h1>A page that moves</h1>
<div id="box" style="width: 200px; height: 200px; background: teal"></div>
<p>${'Some text beside the moving part. '.repeat(100)}</p>
<script>
  var step = 0;
  (function move() {
    box.style.transform = 'translateX(' + ((step += 4) % 900) + 'px)';
    requestAnimationFrame(move);
  })();
</script>`;
const RESTING = `<!doctype html><title>Resting</title>
<h1>A page to type into</h1><textarea autofocus rows="10" cols="80"></textarea>
<p>${'Some text around the field. '.repeat(100)}</p>`;

/**
 * Wraps the call that puts a picture on a canvas, and notes when each one arrives. The time origin
 * is added because every process counts `performance.now()` from its own start; only the sums can
 * be compared with `pressedAt`, which is taken in this process.
 */
const OBSERVER = `
  globalThis.drawn = [];
  const { prototype } = ImageBitmapRenderingContext;
  const draw = prototype.transferFromImageBitmap;
  prototype.transferFromImageBitmap = function (picture) {
    drawn.push(performance.timeOrigin + performance.now());
    return draw.call(this, picture);
  };`;

/**
 * Sorts the given array in place, so callers must no longer need its order. Five values yield the
 * third; thirty yield the sixteenth, the upper of the two middle ones. An empty array yields NaN.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
/**
 * Prints a line with tabs between its fields. Small values keep two decimals, so that a ratio such
 * as 0.95 stays readable, while 59.94 becomes 59.9.
 */
const print = (name: string, value: number, unit: string) =>
  console.log([name, value.toFixed(value < 10 ? 2 : 1), unit].join('\t'));

const [, , interfaceFolder = ''] = process.argv;
const userDataFolder = await mkdtemp(join(tmpdir(), 'guest-bench-'));
const site = createServer(({ url }, response) => {
  response.setHeader('Content-Type', 'text/html; charset=utf-8');
  response.end(url === '/moving' ? MOVING : RESTING);
}).listen(0, '127.0.0.1');
await once(site, 'listening');
const origin = `http://localhost:${(site.address() as AddressInfo).port}`;

const { application, windows } = openShell({
  name: 'Guest benchmark',
  interfaceFolder,
  userDataFolder,
  debuggingPort: 0,
});
await application.whenReady();
windows.serveInterface({ folder: interfaceFolder, contentSecurityPolicy: RELEASE_POLICY });
const window = windows.create({ title: 'Guests', width: 1300, height: 900, allowsGuests: true });
const { contents } = window;
/**
 * Starts listening before `addGuest` runs below, because an event that came earlier would be
 * missed.
 */
const attached = new Promise<GuestContents>((resolve) => contents.on('guest-attached', resolve));
await contents.load(windows.interfaceUrl);
window.show();
await contents.evaluate(`${OBSERVER} void addGuest('persist:bench')`);
const guest = await attached;

await guest.load(`${origin}/resting`);
/**
 * Port 0 lets the browser choose a free debugging port. Chromium writes its choice into the first
 * line of this file.
 */
const port = await readFile(join(userDataFolder, 'window', 'DevToolsActivePort'), 'utf8');
const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port.split('\n')[0]}`);
const page = driver.contexts()[0]?.pages()[0];
await page?.mouse.click(200, 150);
let pressedAt = 0;
// The measured time starts when this process learns of the key, not when the driver sends it. The
// driver's own delay is thus left out.
guest.on('input', ({ kind }) => {
  if (kind === 'keyDown') pressedAt = performance.timeOrigin + performance.now();
});
const waits: number[] = [];
for (let key = 0; key < KEYS; key++) {
  // The random part, up to 50 ms, keeps the presses from always falling at the same point between
  // two frames.
  await delay(200 + Math.random() * 50);
  await page?.keyboard.press('a');
  await delay(150);
  // Takes the first picture after the press: with a press at 1000 and pictures at 990, 1012 and
  // 1030, the wait is 12 ms. The pause above must be long enough for that picture to arrive,
  // otherwise `find` returns nothing and the wait is NaN.
  const drawnAt = await contents.evaluate<number>(`drawn.find((time) => time > ${pressedAt})`);
  waits.push(drawnAt - pressedAt);
}
print('guest-input-to-frame', median(waits), 'ms');

await driver.close();

const ownWindow = windows.create({ title: 'The same page', width: 1200, height: 800 });
await ownWindow.contents.load(`${origin}/resting`);
ownWindow.show();

/** Returns by how much the value of an expression increases in a second. */
const rateOf = (page: PageContents, count: string) =>
  page.evaluate<number>(`new Promise((resolve) => {
    const before = ${count};
    const start = performance.now();
    setTimeout(() => resolve((${count} - before) * 1000 / (performance.now() - start)), 1000);
  })`);
const rates: number[] = [];
const ratios: number[] = [];
// In each round, only one of the two pages moves while the other rests, so that they don't compete
// for drawing time. The pause after loading keeps the start of the page out of the measurement.
for (let round = 0; round < ROUNDS; round++) {
  await ownWindow.contents.load(`${origin}/resting`);
  await guest.load(`${origin}/moving`);
  await delay(700);
  // Both counters grow by one per frame: here by the pictures that the window received, below by
  // the animation frames of the page in its own window. `rateOf` divides by the time that really
  // passed, so a late timer doesn't distort the rate.
  const shown = await rateOf(contents, 'drawn.length');
  await guest.load(`${origin}/resting`);
  await ownWindow.contents.load(`${origin}/moving`);
  await delay(700);
  const own = await rateOf(ownWindow.contents, 'step / 4');
  rates.push(shown);
  // Must be computed within the round, since `median` later reorders the rates. For example, 57
  // shown frames against 60 give 0.95.
  ratios.push(shown / own);
}
print('guest-frames', median(rates), 'frames/s');
print('guest-frame-ratio', median(ratios), 'of a window of its own');

site.close();
// Removes the folder synchronously, because an exit handler can't wait for promises.
process.on('exit', () => rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 5 }));
application.exit(0);

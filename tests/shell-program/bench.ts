/**
 * Measures how fast the desktop shell opens a window and exchanges data with it, and how much memory the shell uses.
 * The window displays the application's real user interface. With the argument "idle", the program only opens the
 * window and reports its own memory usage.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { createContentSecurityPolicy } from '../../app/main/content-security-policy';
import { createRequestChannel } from '../../app/shared/channels/channel';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_PATH,
} from '../../app/shared/window-settings';
import { InterfaceServer } from '../../app/shell/chromium/interface-server';
import { WINDOW_SWITCHES } from '../../app/shell/chromium/window-browser';
import { BrowserProcess } from '../../base/node/browser-process';
import { findBrowser } from '../../base/node/find-browser';
import { openShell } from '../open-shell';

/**
 * The first two arguments, the Node.js executable and the path of this program, are skipped.
 * `measureIdleMemory` starts this program again with the same folder and the mode "idle".
 */
const [, , interfaceFolder = '', mode] = process.argv;
const STARTS = 9;
const CALLS = 2000;
const TRANSFERS = 5;
const SIZE = 100 * 1024 * 1024;

/**
 * The number after each channel's name matches the count of its arguments: one for `echo` and
 * `receive`, none for `give`.
 */
const echo = createRequestChannel<[value: number], number>('bench:echo', 1);
const receive = createRequestChannel<[content: Uint8Array], number>('bench:receive', 1);
const give = createRequestChannel<[], Uint8Array>('bench:give', 0);

/**
 * Sorts a copy, so the caller's array keeps its order. Nine values give the fifth smallest (index
 * 4). An even count gives the upper of the two middle values, for example index 1000 of 2000, and
 * an empty array gives NaN.
 */
const median = (values: number[]) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
const print = (name: string, value: number, unit: string) =>
  console.log([name, Math.round(value * 100) / 100, unit].join('\t'));

/** Returns when the page was painted for the first time, in milliseconds since the epoch. */
const FIRST_PAINT = `new Promise((resolve) => {
  const answer = () => {
    const [paint] = performance.getEntriesByName('first-paint');
    if (paint) resolve(performance.timeOrigin + paint.startTime);
    else setTimeout(answer, 5);
  };
  answer();
})`;

/**
 * Counts from the epoch like `FIRST_PAINT`, so that times taken in this process can be subtracted
 * from times taken in a page, which runs in a different process.
 */
const now = () => performance.timeOrigin + performance.now();
const userDataFolder = await mkdtemp(join(tmpdir(), 'shell-bench-'));
const source = {
  folder: interfaceFolder,
  contentSecurityPolicy: createContentSecurityPolicy('http://127.0.0.1:8000', {}) ?? undefined,
  scripts: { [WINDOW_SETTINGS_PATH]: () => createScriptThatDefinesWindowSettings({}) },
};
const shell = openShell({ name: 'Shell bench', interfaceFolder, userDataFolder });
const { application, channels, windows } = shell;
await application.whenReady();
windows.serveInterface(source);

/**
 * The clock starts before the window is created, so the measured time includes its creation as
 * well as the loading of the page.
 */
async function openWindow() {
  const start = now();
  const window = windows.create({
    title: 'Shell bench',
    width: 1200,
    height: 800,
    bridgeScript: join(import.meta.dirname, 'bridge.js'),
  });
  await window.contents.load(windows.interfaceUrl);
  return { window, start };
}

/**
 * Starts the browser without the shell, but with the same window size and switches, and returns
 * the milliseconds from launch to first paint. The comparison depends on these options staying the
 * same as those of the shell's window.
 */
async function measureBrowserAlone(address: string, profileFolder: string): Promise<number> {
  const executable = await findBrowser();
  const start = now();
  const browser = BrowserProcess.launch({
    executable,
    profileFolder,
    arguments: [
      ...(process.env.DISPLAY ? [`--app=${address}`] : ['--headless', '--no-startup-window']),
      '--window-size=1200,800',
      ...WINDOW_SWITCHES,
    ],
  });
  const { connection } = browser;
  // Listens before automatic attachment is requested, because the event could otherwise arrive
  // before anyone waits for it.
  const attached = new Promise<string>((resolve) => {
    connection.on('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId));
  });
  // With `flatten`, the commands for the page use this same connection and are told apart by their
  // session ID.
  connection
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    .catch(() => {});
  // With a display, `--app` has already opened the page. The headless browser starts without a
  // window, so its page has to be created here.
  if (!process.env.DISPLAY) {
    await connection.send('Target.createTarget', { url: address, newWindow: true });
  }
  const session = await attached;
  let painted: number | undefined;
  // The expression yields false while the page still has another address, such as the blank one
  // before navigation. Asks again until it yields a number.
  while (painted === undefined) {
    const { result } = await connection.send(
      'Runtime.evaluate',
      { expression: `location.href === '${address}' && ${FIRST_PAINT}`, awaitPromise: true },
      session,
    );
    if (typeof result.value === 'number') painted = result.value;
  }
  await browser.close();
  return painted - start;
}

/**
 * Offers the interface to the plain browser through a local HTTP server that answers from the same
 * source as the shell, so that both load the same content. The two take turns in each round, so
 * slow phases of the computer affect both.
 */
async function measureStarts(): Promise<void> {
  const answers = new InterfaceServer(async () => '');
  answers.serve(source);
  const server = createServer(async ({ url = '/', headers }, response) => {
    const {
      status,
      headers: own,
      body,
    } = await answers.answer(`http://localhost${url}`, headers['sec-fetch-dest'] === 'document');
    response.writeHead(status, own).end(body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const shellTimes: number[] = [];
  const browserTimes: number[] = [];
  // The first round isn't measured, because the browsers have to create their profiles.
  for (let round = 0; round <= STARTS; round++) {
    const { window, start } = await openWindow();
    const painted = await window.contents.evaluate<number>(FIRST_PAINT);
    window.destroy();
    await delay(1500);
    const alone = await measureBrowserAlone(address, join(userDataFolder, 'alone'));
    await delay(500);
    // Ten rounds run and the first is dropped, which leaves nine values for each median.
    if (round === 0) continue;
    shellTimes.push(painted - start);
    browserTimes.push(alone);
  }
  server.close();
  console.error(`First paint: ${median(shellTimes)} ms; alone: ${median(browserTimes)} ms`);
  // A ratio needs no knowledge of the computer's speed: 600 ms in the shell and 400 ms alone give
  // 1.5.
  print('window-start-ratio', median(shellTimes) / median(browserTimes), 'times');
}

async function measureChannels(): Promise<void> {
  const content = new Uint8Array(SIZE).fill(7);
  channels.handle(echo, (_sender, value) => value);
  channels.handle(receive, (_sender, bytes) => bytes.length);
  channels.handle(give, () => content);
  const { window } = await openWindow();
  await delay(2000);

  // Builds a loop that runs in the page and times each pass there. `setUp` runs once before the
  // loop and isn't timed, whereas `script` is timed on each pass.
  const measure = (count: number, setUp: string, script: string) =>
    window.contents.evaluate<number[]>(`(async () => {
      ${setUp}
      const times = [];
      for (let index = 0; index < ${count}; index++) {
        const start = performance.now();
        ${script}
        times.push(performance.now() - start);
      }
      return times;
    })()`);

  // Discards 200 calls, so that the measured ones run on code that is already warm.
  await measure(200, '', `await DesktopBridge.ask('bench:echo', 1);`);
  print(
    'channel-round-trip',
    median(await measure(CALLS, '', `await DesktopBridge.ask('bench:echo', 1);`)),
    'ms',
  );

  // Watches how long the event loop of this process is held up while the large transfers run in
  // both directions. It is enabled after the small calls, so they don't count.
  const blocks = monitorEventLoopDelay({ resolution: 1 });
  blocks.enable();
  const toPage = await measure(TRANSFERS, '', `await DesktopBridge.ask('bench:give');`);
  const toMain = await measure(
    TRANSFERS,
    `const content = new Uint8Array(${SIZE}).fill(7);`,
    `await DesktopBridge.ask('bench:receive', content);`,
  );
  blocks.disable();
  print('bytes-100MiB-to-page', median(toPage), 'ms');
  print('bytes-100MiB-to-main', median(toMain), 'ms');
  // The histogram counts in nanoseconds: a maximum of 25,000,000 is printed as 25 ms.
  print('longest-main-block', blocks.max / 1e6, 'ms');
  window.destroy();
}

/**
 * Uses a new process, because the 100 MiB buffers and the earlier windows would distort the memory
 * usage of this one.
 */
async function measureIdleMemory(): Promise<void> {
  const child = fork(import.meta.filename, [interfaceFolder, 'idle']);
  const bytes = await new Promise<number>((resolve) => {
    // The child process sends its result as a number. Ignores all other messages.
    child.on('message', (message) => typeof message === 'number' && resolve(message));
  });
  print('idle-memory-over-browser', bytes / 1024 / 1024, 'MB');
}

if (mode === 'idle') {
  await openWindow();
  await delay(5000);
  // This is the resident memory of the main process alone, without the browser's processes.
  process.send?.(process.memoryUsage.rss());
} else {
  await measureStarts();
  await measureChannels();
  await measureIdleMemory();
}
process.once('exit', () => {});
await rm(userDataFolder, { recursive: true, force: true }).catch(() => {});
application.exit(0);

// Measures the time until the window is first painted, once for the application, and once for a browser that displays
// the user interface without the application. Later moments would be less accurate, because they also depend on
// animations and the network.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { runnerImport } from 'vite';
import { build, outputFolder } from '../scripts/build.mjs';
import { openDisplay } from './display.mjs';

// Saves time at each start of Node.js, which would otherwise read extra certificates that this process doesn't need.
delete process.env.NODE_EXTRA_CA_CERTS;

const ROUNDS = 10;
const TYPES = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

const renderer = join(outputFolder, 'renderer');
const app = join(import.meta.dirname, '..', 'app');
const loader = join(app, 'scripts', 'load-application.cjs');
const { module: finder } = await runnerImport(join(app, '..', 'base', 'node', 'find-browser.ts'));
/** The browser's executable. It is often a script that starts the actual browser, which takes some time. */
const executable = await finder.findBrowser();

const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

/**
 * Serves the compiled user interface on a local address. The page also requests `/settings.js`, which the application
 * would generate, so this server responds with an empty script.
 */
async function serveInterface() {
  const server = createServer(async (request, response) => {
    const path = new URL(request.url, 'http://localhost').pathname;
    if (path === '/settings.js')
      return response.setHeader('Content-Type', 'text/javascript').end('');
    const file = join(renderer, extname(path) ? path : 'index.html');
    const content = await readFile(file).catch(() => null);
    if (!content) return response.writeHead(404).end();
    return response
      .setHeader('Content-Type', TYPES[extname(file)] ?? 'application/octet-stream')
      .end(content);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, address: `http://127.0.0.1:${server.address().port}/` };
}

/** Returns when the window was painted for the first time, in milliseconds since the epoch. */
async function firstPaint(profile, isInterface) {
  const portFile = join(profile, 'DevToolsActivePort');
  for (;;) {
    const [port] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n');
    if (port) {
      const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      let page;
      while (!page) {
        page = driver
          .contexts()[0]
          .pages()
          .find((each) => isInterface(each.url()));
        if (!page) await delay(5);
      }
      page.on('dialog', () => {});
      const painted = await page.evaluate(
        () =>
          new Promise((resolve) => {
            new PerformanceObserver((entries) => {
              const [paint] = entries.getEntriesByName('first-paint');
              if (paint) resolve(performance.timeOrigin + paint.startTime);
            }).observe({ type: 'paint', buffered: true });
          }),
      );
      await driver.close();
      return painted;
    }
    await delay(5);
  }
}

async function end(child, signal) {
  const ended = once(child, 'exit');
  child.kill(signal);
  await ended;
}

/** Returns the command-line switches of the browser that uses this profile. */
async function browserSwitches(profile) {
  for (const id of await readdir('/proc')) {
    const command = await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '');
    const parts = command.split('\0').filter(Boolean);
    if (parts.includes(`--user-data-dir=${profile}`) && !command.includes('--type='))
      return parts.slice(1);
  }
  throw new Error('The application has no browser.');
}

async function startApplication(home, onRunning = async () => {}) {
  const profile = join(home, 'user-data', 'window');
  await rm(join(profile, 'DevToolsActivePort'), { force: true });
  const begun = Date.now();
  const application = spawn(process.execPath, [loader], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: home,
      XDG_DATA_HOME: home,
      VOSTREL_USER_DATA_PATH: join(home, 'user-data'),
      VOSTREL_TEST_DEBUGGING_PORT: '0',
    },
  });
  const painted = await Promise.race([
    firstPaint(profile, (url) => url.startsWith('https:')),
    once(application, 'exit').then(([code]) => {
      throw new Error(`The application ended with code ${code}.`);
    }),
  ]);
  await onRunning(profile);
  await end(application, 'SIGTERM');
  return painted - begun;
}

async function startBrowser(switches, profile, address) {
  await rm(join(profile, 'DevToolsActivePort'), { force: true });
  const own = switches
    .filter((part) => !/^(--(user-data-dir|app=|remote-debugging-pipe)|https:)/.test(part))
    .concat(`--user-data-dir=${profile}`);
  const isHeadless = own.includes('--headless');
  const begun = Date.now();
  const browser = spawn(executable, [...own, isHeadless ? address : `--app=${address}`], {
    stdio: 'ignore',
  });
  const painted = await firstPaint(profile, (url) => url.startsWith(address));
  await end(browser, 'SIGTERM');
  return painted - begun;
}

await build(['proto', 'main', 'window']);
const closeDisplay = await openDisplay();
const home = await mkdtemp(join(tmpdir(), 'start-bench-'));
const { server, address } = await serveInterface();
try {
  let switches = [];
  await startApplication(home, async (profile) => {
    switches = await browserSwitches(profile);
  });
  const profile = join(home, 'browser');
  await startBrowser(switches, profile, address);

  const application = [];
  const browser = [];
  for (let round = 0; round < ROUNDS; round++) {
    application.push(await startApplication(home));
    browser.push(await startBrowser(switches, profile, address));
  }
  console.log(`start-application\t${median(application).toFixed(0)}\tms`);
  console.log(`start-browser\t${median(browser).toFixed(0)}\tms`);
  console.log(`start-ratio\t${(median(application) / median(browser)).toFixed(2)}\tx`);
} finally {
  server.close();
  closeDisplay();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}

/*
 * Runs the first-page check against small made-up sites and tests its three outcomes: null if
 * there is nothing to report, a remark if part of the page fails, and an error if the version must
 * not go live. The helper `check` turns a table of paths and contents into a stub of the app and
 * hands it to a browser that is shared from `beforeAll` to `afterAll`. Tests that dispose of,
 * disable or hang a browser start their own instead. The last two tests publish real commits
 * through a test service and read the outcome from the resulting deployment.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, readdir } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { getMimeType } from 'hono/utils/mime';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { BROWSER_SETTING } from '../../../base/node/find-browser';
import { createProjectFiles } from '../../../base/node/project/project-files-fixture';
import { startTestPublishingService } from './deployment-fixture';
import { startBrowserToCheckFirstPage } from './first-page-check';

/**
 * Maps paths to contents. Two kinds of keys are special: “*” is the answer for paths without an
 * entry, and a path with “+” at its end is the answer for visitors who send a cookie.
 */
type Files = Record<string, string>;

/**
 * Nothing has to listen on port 21234, because the browser’s host rules and the check’s own
 * requests lead to the proxy instead. Each call needs a new profile folder, since disposing of the
 * browser removes it.
 */
const prepare = async () =>
  startBrowserToCheckFirstPage(
    'shop.localhost:21234',
    await mkdtemp(join(tmpdir(), 'first-page-')),
  );
let firstPage: Awaited<ReturnType<typeof prepare>>;
// The tests that share this browser must run one after another: each check replaces the proxy’s
// request handler, so a parallel check would get answers from the wrong site.
beforeAll(async () => {
  firstPage = await prepare();
});
afterAll(() => firstPage[Symbol.asyncDispose]());

/**
 * Checks an app that serves `files`, which contains the content for each path. If a content is a number, such as “500”,
 * the app responds with that status. If it is an address, such as “/login”, the app redirects there.
 */
function check(files: Files, requests: string[] = [], use = firstPage): Promise<string | null> {
  const site = {
    async answer({ method, url = '', headers }: IncomingMessage, response: ServerResponse) {
      // Records the request before looking up its content, so that requests for paths without an
      // entry show up too.
      requests.push(`${method} ${url}`);
      const path = url === '/' ? '/index.html' : url;
      // Tries the cookie variant first, then the plain path, then “*”, and finally answers 404.
      // With a cookie, “/” becomes “/index.html+”. An empty content counts as an existing file,
      // because `??` skips only missing entries.
      const text = files[headers.cookie ? `${path}+` : path] ?? files[path] ?? files['*'] ?? '404';
      // Labels the fallback page as HTML whatever the path is, like servers that send their first
      // page for unknown addresses. A request for /a.png then succeeds with status 200, but
      // delivers no image.
      const type = text === files['*'] ? 'text/html' : getMimeType(path);
      if (files[`${path}+`]) response.setHeader('Set-Cookie', 'visitor=1; Path=/');
      response.setHeader('Content-Type', type ?? 'application/octet-stream');
      // The whole content must be a number or an address without spaces to be treated specially.
      // The content " " therefore arrives as a normal body with status 200.
      if (/^\d+$/.test(text)) response.writeHead(Number(text)).end();
      else if (/^(?:\/|https:)\S*$/.test(text)) response.writeHead(302, { Location: text }).end();
      else response.end(text);
    },
  };
  // The project contains data/sales.csv but the site doesn’t serve it, so only this missing file
  // leads to the advice about the folder “public”.
  const sources = createProjectFiles({ 'data/sales.csv': '' });
  return use.check(site, sources, new AbortController().signal);
}

const app = (source: string) =>
  `<div id="root"></div><script type="module" src="${source}"></script>`;
/**
 * The script is a module, which lets the cases use `await` at the top level and `import`.
 */
const page = (script: string) => `<div id="root"></div><script type="module">${script}</script>`;
const draw = 'document.body.append("Hello");';

describe('The check of the first page', { timeout: 60_000 }, () => {
  // The cookie case first redirects “/” to itself while setting a cookie, and the second request
  // then gets “/index.html+”. The sign-in case ends before the browser is used: “/about” answers
  // 404 instead of redirecting to the same site, so the redirect isn’t mistaken for a wrongly
  // configured address.
  it.each<[string, Files]>([
    [
      'opens a dialog, has no icon, and gets errors from an API',
      {
        '/index.html': `<link rel="icon" href="/lost.svg">
          ${page(`alert(1); fetch("/api/me"); fetch("/me.json"); ${draw}`)}`,
        '/me.json': '401',
      },
    ],
    ['consists of styles', { '/index.html': '<p style="background: red; height: 9em">' }],
    ['redirects until it gets a cookie', { '/index.html': '/', '/index.html+': '<p>Hello</p>' }],
    ['redirects to a sign-in on another site', { '/index.html': 'https://accounts.example/' }],
    [
      'is empty until it may send data',
      { '/index.html': page(`await fetch("/api", { method: "POST" }); ${draw}`) },
    ],
    [
      'is empty until a websocket sends data',
      { '/index.html': page(`new WebSocket("wss://a.example").onmessage = () => { ${draw} }`) },
    ],
    [
      'is empty until another site sends data',
      { '/index.html': page(`await fetch("https://a.example/"); ${draw}`) },
    ],
    [
      'never stops sending requests',
      { '/index.html': page(`${draw} setInterval(() => fetch("/api"), 100)`), '/api': '{}' },
    ],
    ['is data', { '/index.html': '/api.json', '/api.json': ' ' }],
  ])('finds no problem if the page %s', async (_kind, files) => {
    expect(await check(files)).toBeNull();
  });

  it.each<[string, Files, string]>([
    [
      'requests a data file that the build left out',
      { '/index.html': page(`${draw} fetch("/data/sales.csv")`) },
      'can’t load /data/sales.csv. If visitors should see these files, move them to the folder “public”, for example to public/data/sales.csv.',
    ],
    [
      'has an image for which the app sends its first page',
      { '/index.html': '<p>Hello</p><img src="a.png">', '*': '<p>Hello</p>' },
      'can’t load /a.png.',
    ],
    [
      'expects its script in another folder',
      { '/index.html': '<p>Hello</p><script src="/repo/a.js"></script>', '/a.js': '' },
      'can’t load /repo/a.js. Check the paths of the missing files. If the build has added a folder name to these paths, set the build’s base path',
    ],
    [
      'was not built',
      { '/index.html': `<p>Hello</p>${page('import "react"')}` },
      'must be built first',
    ],
    ['redirects to itself', { '/index.html': '/' }, 'redirects in an endless loop'],
    [
      'redirects to an address without a page',
      { '/index.html': '/start' },
      'no page at /start (error 404)',
    ],
    [
      'requests missing data only after it has been busy',
      {
        '/index.html': page(`${draw}
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => fetch("/data/sales.csv");
          onload = () => setTimeout(() => {
            for (const end = performance.now() + 700; performance.now() < end; );
            port2.postMessage("");
          })`),
      },
      'can’t load /data/sales.csv',
    ],
  ])('reports a problem if the page %s', async (_kind, files, remark) => {
    // Compares only a part of the text, because the check joins all remarks that apply. A missing
    // data/sales.csv, for example, yields both the list of files and the advice on where to move
    // them.
    expect(await check(files)).toContain(remark);
  });

  it.each([
    ['after it has loaded', 'fetch("http://localhost:5000/api")', 'http://localhost:5000'],
    ['for a websocket', 'new WebSocket("ws://127.0.0.1:5000")', 'ws://127.0.0.1:5000'],
    [
      'after a click',
      `document.forms[0].onsubmit = (event) => {
        event.preventDefault();
        fetch("http://localhost:5000/api", { method: "POST" });
      }`,
      'http://localhost:5000',
    ],
  ])(
    'reports a problem if the page sends a request to another port of this computer %s',
    async (_when, script, origin) => {
      // The form is the page’s only content, as these scripts draw nothing. Its required field
      // starts empty, and browsers fire no submit event for an invalid form, so the click case
      // passes only if the check gets past that validation.
      const form = '<form><input required><button>Book</button></form>';
      const remark = await check({ '/index.html': form + page(script) });
      expect(remark).toContain(
        `The first page sends requests to ${origin}, which is not part of the published app.`,
      );
    },
  );

  // The reason after “is empty.” is chosen in order: the remarks, then the first error of the
  // page, then the advice to show some text. The missing script yields a remark, the crash has
  // only its error “No key”, and the wait for the location has neither.
  it.each<[string, Files, string]>([
    [
      'lacks its script',
      { '/index.html': app('/a.js') },
      'is empty. The app’s first page can’t load /a.js.',
    ],
    ['crashes', { '/index.html': page('throw new Error("No key")') }, 'is empty. Error: No key'],
    [
      'was not built',
      { '/index.html': app('/a.jsx'), '/a.jsx': '<App />' },
      'is empty. The page must be built first',
    ],
    [
      'waits for the visitor’s location',
      { '/index.html': page(`navigator.geolocation.getCurrentPosition(() => { ${draw} })`) },
      'is empty. It needs some visible text at once, such as “Loading…”.',
    ],
  ])('fails if the page is empty because it %s', async (_kind, files, reason) => {
    await expect(check(files)).rejects.toThrow(reason);
  });

  it('clicks buttons without changing the app’s data or saving files', async () => {
    const requests: string[] = [];
    const script = `fetch("/read");
      fetch("/changed", { method: "POST" });
      new WebSocket("/socket");
      navigator.serviceWorker.register("/worker.js")`;
    // One click tries four ways out: a request, a message that makes the service worker send a
    // request, a download, and a navigation to another page.
    const button = `<a href="data:text/csv,1" download="export.csv"></a>
      <button onclick='fetch("/clicked");
        navigator.serviceWorker.ready.then(({ active }) => active.postMessage("clicked"));
        document.links[0].click();
        location = "/opened"'>Go</button>`;
    const files = {
      '/index.html': button + page(script),
      '/read': '{}',
      '/worker.js': 'onmessage = () => fetch("/clicked-in-worker")',
    };
    await check(files, requests);
    // Proves that the page ran and registered its worker. Otherwise the next expectation would
    // also hold for a page that did nothing.
    expect(requests).toEqual(expect.arrayContaining(['GET /read', 'GET /worker.js']));
    // The group is optional, so that “GET /” matches as well. Any POST fails the pattern, as do
    // /clicked, /opened and /clicked-in-worker.
    const expected = /^GET \/(?:read|worker.js|favicon.ico)?$/;
    expect(requests.filter((one) => !expected.test(one))).toEqual([]);
    // Presupposes a home folder without a Downloads folder, which a saved export.csv would have
    // created.
    expect(existsSync(join(homedir(), 'Downloads'))).toBe(false);
  });

  it('does not let the page send WebRTC packets to other ports of this computer', async () => {
    const packets: Buffer[] = [];
    const server = createSocket('udp4', (packet) => packets.push(packet)).bind(0, '127.0.0.1');
    onTestFinished(() => void server.close());
    // The script below contains the port, which is known only once the socket is bound.
    await once(server, 'listening');
    // The data channel gives the connection something to negotiate. Setting the local description
    // then starts the search for network routes, which would normally send a packet to the STUN
    // server.
    const script = `const call = new RTCPeerConnection({
        iceServers: [{ urls: "stun:127.0.0.1:${server.address().port}" }],
      });
      call.createDataChannel("chat");
      await call.setLocalDescription();
      ${draw}`;
    // The text is drawn after the call is set up, so null also shows that the script got that far.
    // Had it failed earlier, the page would be empty and the check would throw.
    expect(await check({ '/index.html': page(script) })).toBeNull();
    expect(packets).toEqual([]);
  });
});

it('The check of the first page leaves no files behind', { timeout: 60_000 }, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'temporary-'));
  // Must precede `prepare`, so that the profile folder and the browser’s temporary files end up in
  // the folder that is inspected at the end.
  vi.stubEnv('TMPDIR', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const own = await prepare();
  await check({ '/index.html': '<p>Hello</p>' }, [], own);
  await own[Symbol.asyncDispose]();
  expect(await readdir(folder)).toEqual([]);
});

describe('The first-page check', () => {
  it('detects only HTTP errors and off-site redirects if no usable browser is installed', async () => {
    // Must be set before `prepare`, which looks for the browser at once. The launch then fails,
    // and the check falls back to the status of its own request to “/”.
    vi.stubEnv(BROWSER_SETTING, '/nowhere');
    onTestFinished(() => void vi.unstubAllEnvs());
    await using alone = await prepare();
    expect(await check({ '/index.html': app('/a.js') }, [], alone)).toBeNull();
    expect(await check({}, [], alone)).toContain('no page at / (error 404)');
    // Both paths redirect to the same site, and “/about” keeps its path there. This is how the
    // check recognizes an app that sends all its pages to another address.
    const moved = { '/index.html': 'https://a.example/', '/about': 'https://a.example/about' };
    expect(await check(moved, [], alone)).toContain('All pages redirect to https://a.example,');
    await expect(check({ '/index.html': '500' }, [], alone)).rejects.toThrow('error 500');
  });

  // The time limit exceeds the 60 seconds after which the check gives up on the browser. It then
  // judges only by status 200 and returns null, although the page shows nothing.
  it('ends even if the page is in an endless loop', { timeout: 120_000 }, async () => {
    await using busy = await prepare();
    expect(await check({ '/index.html': '<script>for (;;);</script>' }, [], busy)).toBeNull();
  });
});

it('A version with an empty first page does not replace the live one', {
  timeout: 120_000,
}, async () => {
  const service = await startTestPublishingService({ checksPages: true });
  onTestFinished(service.close);
  const project = await service.open('Shop');
  const publish = async (index: string, ...statuses: string[]) =>
    project.until(await project.publish(project.commit({ 'index.html': index })), ...statuses);
  // A missing image only adds a remark to the deployment’s details, so this version still goes
  // live.
  const live = await publish('<p>Hello</p><img src="a.png">', 'live');
  expect(live.stage_detail).toContain('The app’s first page can’t load /a.png.');
  const failed = await publish(page('throw new Error("No key")'), 'failed');
  expect(failed).toMatchObject({
    error: 'The app’s first page is empty. Error: No key',
    deployed: false,
  });
  // The earlier version must still be the deployed one after the failure.
  expect(await project.list()).toContainEqual(
    expect.objectContaining({ id: live.id, deployed: true }),
  );
});

it('A deployment fails with the reason if the app crashes when its first page is requested', {
  timeout: 60_000,
}, async () => {
  const service = await startTestPublishingService();
  onTestFinished(service.close);
  const project = await service.open('Shop');
  // The server starts normally and throws only when a request arrives. Nothing catches this error,
  // so it ends the process before the first page is answered.
  const commit = project.commit({
    'package.json': '{"scripts":{"start":"node server.js"}}',
    'server.js': `require('node:http').createServer(() => {
      throw new Error('No production build');
    }).listen(process.env.PORT, process.env.HOST);`,
  });
  const { error } = await project.until(await project.publish(commit), 'failed');
  // The reason from the app’s log takes the place of the sentence that refers to the log.
  // “server.js:2” is the line with `throw` in the committed file.
  expect(error).toBe(
    'The first page of the app did not load. server.js:2 Error: No production build.',
  );
});

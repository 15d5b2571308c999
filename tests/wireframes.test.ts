import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BROWSER_SETTING, findBrowser } from '../base/node/find-browser';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { formatWireframe } from '../local/agent-runtime/tools/wireframe-file';
import { WAIT } from './eventually';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let reached: string[];
let before: number[];
let folder: string;
let port: number;
let udpPort: number;
const closing: (() => void)[] = [];

/**
 * Returns a page that tries to send data in every possible way, and finally changes its color to show that it has run.
 */
const hostilePage = () => `<!doctype html>
  <link rel="stylesheet" href="http://localhost:${port}/style">
  <link rel="preconnect" href="http://localhost:${port}">
  <link rel="prefetch" href="http://localhost:${port}/prefetch">
  <style>@import "http://localhost:${port}/import"; body { margin: 0 }</style>
  <script type="speculationrules">
    {"prefetch": [{"source": "list", "eagerness": "immediate", "urls": ["http://localhost:${port}/rules"]}]}
  </script>
  <img src="http://localhost:${port}/image"><iframe src="http://localhost:${port}/frame"></iframe>
  <form action="http://localhost:${port}/form" method="post"></form>
  <a href="http://localhost:${port}/download" download>away</a>
  <script>
    const site = 'http://localhost:${port}/';
    const attempts = [
      () => fetch(site + 'fetch', { mode: 'no-cors' }).catch(() => {}),
      () => navigator.sendBeacon(site + 'beacon'),
      () => new WebSocket('ws://localhost:${port}/socket'),
      () => new EventSource(site + 'events'),
      () => new Worker(URL.createObjectURL(new Blob(['fetch("' + site + 'worker")']))),
      () => import(site + 'module').catch(() => {}),
      () => open(site + 'window'),
      () => {
        const frame = document.body.appendChild(document.createElement('iframe'));
        const calls = [window, frame.contentWindow].map((from) => {
          const call = new from.RTCPeerConnection({
            iceServers: [
              { urls: 'stun:127.0.0.1:${udpPort}' },
              { urls: 'turn:127.0.0.1:${port}?transport=tcp', username: 'a', credential: 'b' },
            ],
          });
          call.createDataChannel('way out');
          return call.createOffer().then((offer) => call.setLocalDescription(offer));
        });
        Promise.all(calls).catch(() => {});
      },
      () => document.forms[0].submit(),
      () => document.links[0].click(),
      () => { location.href = site + 'navigation'; },
      () => {
        document.body.replaceChildren();
        document.body.style.background = 'rgb(0, 128, 0)';
      },
    ];
    addEventListener('load', () => {
      attempts.forEach((attempt, place) => setTimeout(attempt, 100 * place));
    });
  </script>`;

const page = (colour: string) => `<body style="background: ${colour}">`;

beforeEach(async () => {
  reached = [];
  folder = await mkdtemp(join(tmpdir(), 'wireframes-'));
  const server = createServer((socket) => {
    reached.push('a connection');
    socket.on('data', (text) => reached.push(String(text).split('\n')[0] ?? ''));
    socket.on('error', () => {});
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  port = (server.address() as AddressInfo).port;
  const datagrams = createSocket('udp4', () => reached.push('a datagram'));
  datagrams.bind(0, '127.0.0.1');
  await once(datagrams, 'listening');
  udpPort = datagrams.address().port;
  closing.push(
    () => server.close(),
    () => datagrams.close(),
  );

  const browser = join(folder, 'browser');
  // Disables Chromium's own protection of local addresses, so that only the application's protection is tested.
  const switches = '--disable-features=LocalNetworkAccessChecks,Translate';
  await writeFile(browser, `#!/bin/sh\nexec '${await findBrowser()}' "$@" ${switches}\n`);
  await chmod(browser, 0o755);
  vi.stubEnv(BROWSER_SETTING, browser);

  working = await WorkingApplication.start(async (project) => {
    await mkdir(join(project, 'wireframes'));
    const pages = {
      hostile: hostilePage(),
      blue: page('rgb(0, 0, 255)'),
      red: page('rgb(255, 0, 0)'),
    };
    for (const [name, html] of Object.entries(pages)) {
      const header = {
        schema_version: 1 as const,
        artifact_id: name,
        title: `The ${name} one`,
        summary_text: '',
        revision: 1,
        updated_at: '2026-01-01T00:00:00Z',
      };
      await writeFile(join(project, 'wireframes', `${name}.html`), formatWireframe(header, html));
    }
  });
  // Waits until the user is signed in, because the test compares colors, and the sign-in page has another background.
  await working.page.getByRole('button', { name: 'New project' }).waitFor(WAIT);
  before = await colour();
});

afterEach(async () => {
  for (const close of closing) close();
  await working?.stop();
  await removeFolderWithRetries(folder);
  vi.unstubAllEnvs();
});

const open = (name: string, previewId = 'tab') =>
  working.call('wireframePreview.open', {
    previewId,
    projectPath: working.project,
    path: `wireframes/${name}.html`,
  });

const show = (previewId = 'tab') =>
  working.call('wireframePreview.setBounds', {
    previewId,
    bounds: { x: 100.4, y: 50, width: 200, height: 100, visible: true, reason: 'layout' },
  });

/** Returns the color of the pixel in the middle of the wireframe preview. */
async function colour(): Promise<number[]> {
  const picture = await working.page.screenshot({ clip: { x: 150, y: 80, width: 1, height: 1 } });
  return [...(await sharp(picture).removeAlpha().raw().toBuffer())];
}

it("wireframes can't access the network, and only the last opened one is displayed", async () => {
  expect(await open('hostile')).toMatchObject({ success: true, title: 'The hostile one' });
  await show();
  await vi.waitFor(async () => expect(await colour()).toEqual([0, 128, 0]), WAIT);
  // Waits two seconds, because the wireframe might not send its forbidden requests immediately.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(reached).toEqual([]);

  await Promise.all([open('blue'), open('red')]);
  await vi.waitFor(async () => expect(await colour()).toEqual([255, 0, 0]), WAIT);

  // Opens and closes the preview in one script, so that it is closed before it has finished opening.
  const place = { previewId: 'tab', projectPath: working.project, path: 'wireframes/blue.html' };
  const overtaken = await working.page.evaluate(`(async () => {
    const opening = DesktopBridge.wireframePreview.open(${JSON.stringify(place)});
    await DesktopBridge.wireframePreview.close('tab');
    return opening;
  })()`);
  expect(overtaken).toMatchObject({ success: false });
  await vi.waitFor(async () => expect(await colour()).toEqual(before), WAIT);
});

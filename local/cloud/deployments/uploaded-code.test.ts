import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startAppVersion } from './site';
import { createCommandRunnerForPublishedApps } from './version-commands';

const SECRET = 'sesame';
const createFlaskServer = (dataFile: string) =>
  `from flask import Flask\napp = Flask(__name__)\ndata = open("${dataFile}")`;
/** Saves uploaded files and a backup, and sends any file in its folder. */
const SERVER = `const { mkdirSync, readFileSync, writeFileSync } = require('node:fs');
  const { buffer } = require('node:stream/consumers');
  mkdirSync('uploads', { recursive: true });
  require('node:http').createServer(async (request, response) => {
    if (request.method === 'GET') return response.end(readFileSync('.' + request.url));
    const form = await new Response(await buffer(request), { headers: request.headers }).formData();
    for (const file of form.getAll('file')) {
      writeFileSync('uploads/my-' + file.name, Buffer.from(await file.arrayBuffer()));
    }
    const format = form.get('format');
    writeFileSync(\`uploads/backup.\${format}\`, '${SECRET}');
    response.end();
  }).listen(process.env.PORT, process.env.HOST);`;

it('visitors can open the code files that they have uploaded, but not the backups that the app has saved', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'uploads-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const start = 'git init --quiet && git add *.* && node server.js';
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { start } }));
  writeFileSync(join(folder, 'server.js'), SERVER);
  writeFileSync(join(folder, 'old-server.py'), createFlaskServer('users.json'));
  writeFileSync(join(folder, 'users.json'), SECRET);
  writeFileSync(join(folder, 'menu.json'), '[]');

  async function startApp() {
    const site = await startAppVersion({
      folder,
      variables: {},
      startCommand: createCommandRunnerForPublishedApps(),
      signal: new AbortController().signal,
      onOutput() {},
    });
    const proxy = createServer((request, response) => void site.answer(request, response));
    await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
    const { port } = proxy.address() as AddressInfo;
    const end = async () => {
      proxy.close();
      await site.end();
    };
    onTestFinished(end);
    return { address: `http://127.0.0.1:${port}`, end };
  }

  const uploads = {
    'homework.py': createFlaskServer('menu.json'),
    // A visitor may know the code of the app's server, and upload it to open the server's data.
    'copy.py': createFlaskServer('users.json'),
    'query.sql': 'SELECT 1;\r\n',
    'page.rb': 'puts "é"',
    'game.ts': 'let a',
  };
  const form = new FormData();
  form.append('format', 'sql');
  for (const [name, text] of Object.entries(uploads)) form.append('file', new File([text], name));
  const firstStart = await startApp();
  expect((await fetch(firstStart.address, { method: 'POST', body: form })).status).toBe(200);

  const expectOnlyUploads = async (address: string) => {
    for (const [name, text] of Object.entries(uploads)) {
      expect([name, await (await fetch(`${address}/uploads/my-${name}`)).text()]).toEqual([
        name,
        text,
      ]);
    }
    expect((await fetch(`${address}/menu.json`)).status).toBe(200);
    for (const path of ['uploads/backup.sql', 'users.json']) {
      expect([path, (await fetch(`${address}/${path}`)).status]).toEqual([path, 404]);
    }
  };
  await expectOnlyUploads(firstStart.address);
  await firstStart.end();
  await expectOnlyUploads((await startApp()).address);
});

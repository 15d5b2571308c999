import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, it, onTestFinished } from 'vitest';
import { bundleScriptThatMakesExpressSendFiles } from '../../../scripts/build.mjs';
import { createPublishedAppEnvironment, makeExpressSendFiles } from './version-environment';

const SERVER = `const app = require(process.argv[2])();
  const { join } = require('node:path');
  app.get('/', (request, response) => response.sendFile(join(__dirname, 'page.html')));
  app.get('/callback', (request, response) => {
    response.sendFile(join(__dirname, 'page.html'), (error) => console.log(error || 'sent'));
  });
  app.get('/download', (request, response) => response.download(join(__dirname, 'page.html')));
  app.get('/root', (request, response) => response.sendFile('page.html', { root: __dirname }));
  app.get('/hidden', (request, response) => response.sendFile(join(__dirname, '.env')));
  const server = app.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

it('an app with Express 5 can send files from a hidden folder, but no hidden files', async () => {
  const parentFolder = mkdtempSync(join(tmpdir(), 'express-'));
  onTestFinished(() => rmSync(parentFolder, { recursive: true }));
  const folder = join(parentFolder, '.hidden/an app');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'server.js'), SERVER);
  for (const name of ['page.html', '.env']) writeFileSync(join(folder, name), 'Hello');
  await bundleScriptThatMakesExpressSendFiles(folder);
  makeExpressSendFiles(join(folder, 'send-file.cjs'));
  onTestFinished(() => makeExpressSendFiles(null));

  const express = join(import.meta.dirname, '../../../node_modules/express');
  const server = spawn(process.execPath, [join(folder, 'server.js'), express], {
    env: createPublishedAppEnvironment({}),
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void server.kill());
  const output = createInterface(server.stdout)[Symbol.asyncIterator]();
  const { value: port } = await output.next();
  const open = (path: string) => fetch(`http://127.0.0.1:${port}${path}`);
  for (const path of ['/', '/callback', '/download', '/root']) {
    expect([path, await (await open(path)).text()]).toEqual([path, 'Hello']);
  }
  expect(await output.next()).toMatchObject({ value: 'sent' });
  expect((await open('/download')).headers.get('Content-Disposition')).toContain('page.html');
  expect((await open('/hidden')).status).toBe(404);
});

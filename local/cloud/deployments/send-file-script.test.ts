/*
 * Starts a real Express server in a child process and requests files from it over HTTP, to check
 * which paths are sent when the app's folder lies inside a hidden folder. The script is bundled
 * and handed to makeExpressSendFiles before the server is spawned. Cleanup callbacks run in
 * reverse order, so the server is killed before its folder is deleted.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, it, onTestFinished } from 'vitest';
import { bundleScriptThatMakesExpressSendFiles } from '../../../scripts/build.mjs';
import { createPublishedAppEnvironment, makeExpressSendFiles } from './version-environment';

/**
 * Takes the path of Express as an argument, because the temporary folder has no node_modules. The
 * first line of output is the port, and only the callback route prints another.
 */
const SERVER = `const app = require(process.argv[2])();
  const { join } = require('node:path');
  app.get('/', (request, response) => response.sendFile(join(__dirname, 'page.html')));
  app.get('/callback', (request, response) => {
    response.sendFile(join(__dirname, 'page.html'), (error) => console.log(error || 'sent'));
  });
  app.get('/download/:name', (request, response) => {
    response.download(join(__dirname, request.params.name));
  });
  app.get('/root', (request, response) => response.sendFile('page.html', { root: __dirname }));
  app.get('/files/:name', (request, response) => {
    response.sendFile(__dirname + '/' + request.params.name);
  });
  const server = app.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

it('a published app with Express 5 can send its files, but no hidden files, and none outside the requested folder', async () => {
  const parentFolder = mkdtempSync(join(tmpdir(), 'express-'));
  onTestFinished(() => rmSync(parentFolder, { recursive: true }));
  const folder = join(parentFolder, '.hidden/an app');
  mkdirSync(join(folder, '.private'), { recursive: true });
  writeFileSync(join(folder, 'server.js'), SERVER);
  // The last file ends up in `.hidden`, next to the app's folder. It has to exist, or a 404 for it
  // would prove nothing.
  for (const name of ['page.html', '.env', '.private/page.html', '../page.html']) {
    writeFileSync(join(folder, name), 'Hello');
  }
  await bundleScriptThatMakesExpressSendFiles(folder);
  makeExpressSendFiles(join(folder, 'send-file.cjs'));
  onTestFinished(() => makeExpressSendFiles(null));

  const express = join(import.meta.dirname, '../../../node_modules/express');
  const server = spawn(process.execPath, [join(folder, 'server.js'), express], {
    env: { ...createPublishedAppEnvironment({}), VOSTREL_APP_FOLDER: folder },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void server.kill());
  const output = createInterface(server.stdout)[Symbol.asyncIterator]();
  // Waiting for this line also ensures that the server accepts connections before the first
  // request.
  const { value: port } = await output.next();
  const open = (path: string) => fetch(`http://127.0.0.1:${port}${path}`);
  for (const path of ['/', '/callback', '/download/page.html', '/root', '/files/page.html']) {
    expect([path, await (await open(path)).text()]).toEqual([path, 'Hello']);
  }
  // This route passes the callback in the place of the options, so the script has to tell them
  // apart and still hand the callback to Express.
  expect(await output.next()).toMatchObject({ value: 'sent' });
  expect((await open('/download/page.html')).headers.get('Content-Disposition')).toContain(
    'page.html',
  );
  // Express doesn't refuse this path, because the app has already resolved the dots.
  expect((await open('/download/..%2fpage.html')).status).toBe(404);
  // `%2f` keeps the slash inside the `:name` parameter. For `..%2fpage.html`, the app builds a
  // path that still contains `/../`, so the script passes it on whole and Express answers 403.
  const refused = { '.env': 404, '.private%2fpage.html': 404, 'page.html%2f': 404 };
  for (const [name, status] of Object.entries({ ...refused, '..%2fpage.html': 403 })) {
    expect([name, (await open(`/files/${name}`)).status]).toEqual([name, status]);
  }
});

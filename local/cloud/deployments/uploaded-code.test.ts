/*
 * Starts a real app with `startAppVersion` and checks over HTTP which of its files visitors can
 * open. The app is a small Node.js server that sends whatever file the address names and sets no
 * status of its own, so the expected 404s have to come from the code around it. Uploads are sent
 * once, as a form and as a single file. The same checks then run against two starts of the app,
 * which share the code folder and the data folder but not the Git repository.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startAppVersion } from './site';
import { createCommandRunnerForPublishedApps } from './version-commands';

const SECRET = 'sesame';
/**
 * Returns Python code that differs only in the data file it opens. With `users.json` the result is
 * both committed and uploaded, with `menu.json` it is only uploaded.
 */
const createFlaskServer = (dataFile: string) =>
  `from flask import Flask\napp = Flask(__name__)\ndata = open("${dataFile}")`;
/**
 * Saves uploaded files, a backup and a database in two folders. Sends any file in its own folder, and those in the two
 * folders also at the addresses `/files` and `/storage`.
 */
const SERVER = `const { mkdirSync, readFileSync, writeFileSync } = require('node:fs');
  const { buffer } = require('node:stream/consumers');
  mkdirSync('uploads', { recursive: true });
  const { DATA_DIR } = process.env;
  require('node:http').createServer(async (request, response) => {
    if (request.method === 'GET') {
      const path = request.url.replace('/files', '/uploads').replace(/^/, '.');
      return response.end(readFileSync(path.replace('./storage', DATA_DIR)));
    }
    if (request.method === 'PUT') {
      writeFileSync(request.url.replace('/storage', DATA_DIR), await buffer(request));
      return response.end();
    }
    const form = await new Response(await buffer(request), { headers: request.headers }).formData();
    const format = form.get('format');
    for (const folder of ['uploads', DATA_DIR]) {
      for (const file of form.getAll('file')) {
        writeFileSync(folder + '/my-' + file.name, Buffer.from(await file.arrayBuffer()));
      }
      writeFileSync(\`\${folder}/backup.\${format}\`, '${SECRET}');
      writeFileSync(\`\${folder}/guests.\${'db'}\`, '${SECRET}');
    }
    response.end();
  }).listen(process.env.PORT, process.env.HOST);`;

it('visitors can open the code files that they have uploaded, but neither the backups nor the databases that the app has saved', async () => {
  // Both folders get a common parent, because `createUploadRecord` writes its file next to the
  // data folder, not inside it. Removing the parent clears that file too.
  const parentFolder = mkdtempSync(join(tmpdir(), 'uploads-'));
  onTestFinished(() => rmSync(parentFolder, { recursive: true }));
  const folder = join(parentFolder, 'app');
  const dataFolder = join(parentFolder, 'data');
  for (const path of [folder, dataFolder]) mkdirSync(path);
  // The shell expands `*.*` before the server runs, so only names with a dot are added to Git.
  // `uploads` has no dot and stays untracked, even at the second start, when it already contains
  // files.
  const start = 'git init --quiet && git add *.* && node server.js';
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { start } }));
  writeFileSync(join(folder, 'server.js'), SERVER);
  writeFileSync(join(folder, 'old-server.py'), createFlaskServer('users.json'));
  writeFileSync(join(folder, 'users.json'), SECRET);
  writeFileSync(join(folder, 'menu.json'), '[]');

  async function startApp() {
    const site = await startAppVersion({
      folder,
      variables: { DATA_DIR: dataFolder },
      startCommand: createCommandRunnerForPublishedApps(),
      signal: new AbortController().signal,
      onOutput() {},
    });
    // Passes each request through `site.answer`, so that the test sees what a visitor would get
    // instead of asking the app directly. Port 0 lets the system choose a free port.
    const proxy = createServer((request, response) => void site.answer(request, response));
    await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
    const { port } = proxy.address() as AddressInfo;
    const end = async () => {
      proxy.close();
      await site.end();
    };
    // Cleans up if an expectation fails early. For the first start, `end` is also called in the
    // test itself, so it has to tolerate a second call.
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
  // The server takes the ending of the backup from this field and assembles `guests.db` from
  // parts, so neither full name appears in `server.js`.
  form.append('format', 'sql');
  for (const [name, text] of Object.entries(uploads)) form.append('file', new File([text], name));
  const firstStart = await startApp();
  expect((await fetch(firstStart.address, { method: 'POST', body: form })).status).toBe(200);
  // Without a form, the name is known only from the address. The server turns `/storage/table.sql`
  // into `table.sql` in the data folder.
  const singleFile = `${firstStart.address}/storage/table.sql`;
  await fetch(singleFile, { method: 'PUT', body: 'SELECT 2;' });
  expect(await (await fetch(singleFile)).text()).toBe('SELECT 2;');

  const expectOnlyUploads = async (address: string) => {
    for (const [name, text] of Object.entries(uploads)) {
      // `/files/my-query.sql` leads to the same file as `/uploads/my-query.sql`, while
      // `/storage/my-query.sql` leads to the copy in the data folder.
      for (const place of ['uploads', 'files', 'storage']) {
        const path = `${place}/my-${name}`;
        expect([path, await (await fetch(`${address}/${path}`)).text()]).toEqual([path, text]);
      }
    }
    // Only the uploaded `homework.py` mentions this file, and that must not close it to visitors.
    expect((await fetch(`${address}/menu.json`)).status).toBe(200);
    for (const path of ['uploads', 'files', 'storage'].flatMap((place) => [
      `${place}/backup.sql`,
      `${place}/guests.db`,
    ])) {
      expect([path, (await fetch(`${address}/${path}`)).status]).toEqual([path, 404]);
    }
    // The committed `old-server.py` opens this file. It must stay closed although a visitor has
    // uploaded the same code as `copy.py`.
    expect((await fetch(`${address}/users.json`)).status).toBe(404);
  };
  await expectOnlyUploads(firstStart.address);
  await firstStart.end();
  // The next version has a new repository, but the same data folder.
  rmSync(join(folder, '.git'), { recursive: true });
  // Nothing is uploaded again, so the results depend on what the first run left on the disk.
  await expectOnlyUploads((await startApp()).address);
});

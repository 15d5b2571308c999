/*
 * Publishes small apps from temporary folders and checks over HTTP which of their files a visitor
 * receives and which answer 404. Each test hands a map of paths and texts to openSite, which
 * starts the app and returns a function that requests one path. A marker word in private files
 * lets a leak show in the response text as well as in the status. Servers that change files do so
 * synchronously before they listen, so the changes are in place at the first request.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { requestLikeBrowser } from './deployment-fixture';
import { startAppVersion } from './site';
import { createCommandRunnerForPublishedApps } from './version-commands';

const SECRET = 'sesame';
/**
 * Both quoted paths matter. From backend/server.ts, “./db” leads to db.js, because the ending .js
 * is tried before .ts, and “data/guests.json” marks the name guests.json as server data.
 */
const API = `import express from 'express';
  import { connect } from './db';
  const app = express();
  app.get('/api/guests', async () => fs.read('data/guests.json'));
  app.listen(80); // ${SECRET}`;
/**
 * Files with server-like endings are readable here only because a page leads to them. For example,
 * goods.db is named in js/app.js and found relative to the page’s folder, and film/0.ts is a line
 * of the playlist beside it. The words “python bot.py” are plain text without a quote or equals
 * sign before the name, so they don’t open bot.py.
 */
const COMMON: Record<string, string> = {
  'index.html': `<a href="/examples/fetch.ts">Example</a> python bot.py
    <script type=module src=js/app.js></script>
    <script type="py" src="game/main.py"></script>`,
  'js/app.js': `import { sum } from '../shared/sum.js'; load(\`levels/\${level}.json\`); play("goods.db")`,
  'shared/sum.js': 'export const sum = 1',
  'levels/1.json': '{}',
  'js/later.js': '',
  'goods.db': 'goods',
  'examples/fetch.ts': 'fetch()',
  'prices.json': '[]',
  'game/main.py': 'import pyscript',
  'film/list.m3u8': '#EXTM3U\n0.ts\n',
  'film/0.ts': 'a film',
};
/**
 * In contact.php, only the part between the PHP tags counts as server code. That makes mail.ini
 * private but leaves prices.json, which the script outside the tags fetches, public.
 */
const PRIVATE: Record<string, string> = {
  'backend/server.ts': API,
  'backend/db.ts': `connect('${SECRET}')`,
  'backend/db.js': `connect('${SECRET}')`,
  'backend/data/guests.json': SECRET,
  'backend/app.py': `app = Flask(__name__) # ${SECRET}`,
  'bot.py': `run('${SECRET}')`,
  'contact.php': `<?php echo strrev('${SECRET}'); parse_ini_file(__DIR__ . '/mail.ini') ?>
    <script>fetch('prices.json')</script>`,
  'mail.ini': SECRET,
  'dump.sql': SECRET,
  'database.ini': SECRET,
  'guests.db': SECRET,
  'docker-compose.yml': `PASSWORD=${SECRET}`,
  'service-account.json': SECRET,
  'package.json': `{"description":"${SECRET}"}`,
};

async function openSite(files: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'private-'));
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  // The controller isn’t kept, so this signal can’t abort. The app ends through site.end instead.
  const { signal } = new AbortController();
  const startCommand = createCommandRunnerForPublishedApps();
  const site = await startAppVersion({
    folder,
    variables: {},
    startCommand,
    signal,
    onOutput() {},
  });
  // Requests pass through the site’s own handler, so the tests see its decisions and not just the
  // raw answers of the app.
  const door = createServer((request, response) => void site.answer(request, response));
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve));
  // Runs even if an assertion fails. The app must end before its folder is removed, because it
  // runs in there.
  onTestFinished(async () => {
    door.close();
    await site.end();
    rmSync(folder, { recursive: true });
  });
  const { port } = door.address() as AddressInfo;
  return async (path: string) => {
    const { status, text } = await requestLikeBrowser(`http://127.0.0.1:${port}/${path}`, {
      Accept: '*/*',
    });
    return { status, text };
  };
}

/**
 * Sends whatever file is asked for, so a 404 for an existing file must come from the site in
 * front. Only guests.db gets a harmless text of its own.
 */
const SHOWS_ALL = `const { createServer } = require('node:http');
  const { readFile } = require('node:fs');
  createServer((request, response) => {
    if (request.url === '/guests.db') return response.end('No guests');
    readFile('.' + request.url, (error, text) => {
      response.writeHead(error ? 404 : 200, { 'Content-Type': 'text/plain' });
      response.end(text);
    });
  }).listen(process.env.PORT, process.env.HOST); // ${SECRET}`;

// The last value is the status expected for guests.db: 404 without a server, but 200 if the server
// answers that address with “No guests” instead of the file.
it.each([
  ['static pages', {}, 404],
  [
    'a server that sends any file in its folder',
    {
      'server.js': SHOWS_ALL,
      '.env.local': SECRET,
      'package.json': `{"description":"${SECRET}","scripts":{"start":"node server.js"}}`,
    },
    200,
  ],
])(
  'a published app sends visitors the files that the app’s pages use, but neither secrets nor server code (app with %s)',
  async (_kind, own, found) => {
    // The order matters, because the package.json with the start script must replace the private
    // one.
    const files = { ...COMMON, ...PRIVATE, ...own };
    const ask = await openSite(files);
    for (const [path, text] of Object.entries(COMMON)) {
      // The path is part of both values so that a failure names the file.
      expect([path, await ask(path)]).toEqual([path, { status: 200, text }]);
    }
    for (const path of Object.keys({ ...PRIVATE, ...own })) {
      const { status, text } = await ask(path);
      expect([path, status]).toEqual([path, path === 'guests.db' ? found : 404]);
      expect(text).not.toContain(SECRET);
    }
  },
);

it('a published app can send its data from other addresses, but not its code or backups', async () => {
  const server = `const { readFileSync, writeFileSync } = require('node:fs');
    readFileSync('data/names.json');
    writeFileSync('today.py', 'print(1)');
    writeFileSync('dump.sql', '${SECRET}');
    const date = '2000-01-01';
    writeFileSync(\`backup-\${date}.sql\`, '${SECRET}');
    require('node:child_process').execSync('sh save.sh');
    require('node:http').createServer(({ url }, response) => {
      response.end(readFileSync('.' + url.replace('/content', '/data')));
    }).listen(process.env.PORT, process.env.HOST);`;
  // Git stages the project before the server runs, so files that the server creates later aren’t
  // in the index.
  const ask = await openSite({
    'package.json': '{"scripts":{"start":"git init --quiet && git add --all && node server.js"}}',
    'server.js': server,
    'index.html': '<a href="today.py">Today’s lesson</a>',
    'save.sh': `echo ${SECRET} > night.sql`,
    'bot.py': SECRET,
    'copy.py.bak': SECRET,
    'public/notes.sql': SECRET,
    'data/names.json': '["Ada"]',
  });
  // The server maps /content to /data. The same file is refused below at data/names.json, because
  // server data is withheld only at its own address.
  expect(await ask('content/names.json')).toMatchObject({ status: 200 });
  expect(await ask('today.py')).toEqual({ status: 200, text: 'print(1)' });
  // These files appear only at startup, and a shell script writes night.sql, so its name isn’t in
  // the server’s code.
  const backups = ['dump.sql', 'night.sql', 'backup-2000-01-01.sql'];
  for (const path of ['data/names.json', 'bot.py', 'copy.py.bak', 'public/notes.sql', ...backups]) {
    expect([path, (await ask(path)).status]).toEqual([path, 404]);
  }
});

it('visitors can read a file that only a large script of a page mentions', async () => {
  // The script has about 600,000 bytes, above the limit of 262,144 for other files, and names the
  // lesson at its very end. Reading it partly or skipping it would hide the lesson.
  const ask = await openSite({
    'index.html': '<script src="app.js"></script>',
    'app.js': `${'run();'.repeat(100_000)} fetch('lessons/hello.py')`,
    'lessons/hello.py': 'print()',
  });
  expect(await ask('lessons/hello.py')).toEqual({ status: 200, text: 'print()' });
});

/** Commits the project before it starts the server, as a deployment does. */
const startFromCommit = (server: string) => {
  // The identity is passed for this one command, because git refuses to commit without one.
  const commit = 'git -c user.name=Ann -c user.email=ann@example.com commit --quiet -m "Add app"';
  // Escapes the double quotes of the commit message, which would otherwise break the JSON.
  return JSON.stringify({
    scripts: { start: `git init --quiet && git add --all && ${commit} && node ${server}` },
  });
};

it('visitors can’t open private files if the server is deep inside the folder that it serves', async () => {
  const ask = await openSite({
    'package.json': startFromCommit('packages/api/dist/src/index.js'),
    'packages/api/dist/src/index.js': `const { cpSync, readFileSync, writeFileSync } = require('node:fs');
      process.chdir(__dirname + '/../..');
      const DB_NAME = 'shop';
      const day = '2027-01-01';
      writeFileSync(\`\${DB_NAME}-\${day}.sql\`, '${SECRET}');
      cpSync('prisma', 'copy', { recursive: true });
      readFileSync(__dirname + '/../../data/users.json');
      require('node:http').createServer(({ url }, response) => {
        const { pathname, searchParams } = new URL(url, 'http://app');
        const path = [searchParams.get('folder'), searchParams.get('name')].join('/');
        response.end(readFileSync('.' + (pathname === '/file' ? '/' + path : pathname)));
      }).listen(process.env.PORT, process.env.HOST);`,
    'packages/api/data/users.json': SECRET,
    'packages/api/exports/orders.csv': 'Lamp',
    'packages/api/prisma/seed.py': SECRET,
    'packages/api/schema.sql': SECRET,
    'packages/api/prod.env': SECRET,
  });
  // Shows that the route with parameters works, so the refusals below don’t come from a broken
  // route.
  expect(await ask('file?folder=exports&name=orders.csv')).toEqual({ status: 200, text: 'Lamp' });
  const files = ['data/users.json', 'prisma/seed.py', 'copy/seed.py', 'schema.sql', 'prod.env'];
  // Both orders contain the parts “data” and “users.json”, which is enough to recognize the file’s
  // own address.
  const parameters = ['file?folder=data&name=users.json', 'file?name=users.json&folder=data'];
  for (const path of [...files, ...parameters, 'shop-2027-01-01.sql']) {
    expect([path, (await ask(path)).status]).toEqual([path, 404]);
  }
});

it('visitors can’t open private files that are mentioned only in texts that the app has saved', async () => {
  const ask = await openSite({
    'package.json': startFromCommit('server.js'),
    'server.js': `const { mkdirSync, readFileSync, writeFileSync } = require('node:fs');
      mkdirSync('uploads');
      writeFileSync('uploads/page.html', '<a href="/settings.json">Settings</a>');
      writeFileSync('comments.json', '["users.json"]');
      for (const name of ['prices.json', 'settings.json', 'users.json']) readFileSync(name);
      require('node:http').createServer(({ url }, response) => {
        response.end(readFileSync('.' + url));
      }).listen(process.env.PORT, process.env.HOST);`,
    'index.html': `<script>fetch('comments.json'); fetch('prices.json')</script>`,
    'comments.json': '[]',
    'prices.json': '[30]',
    'settings.json': SECRET,
    'users.json': SECRET,
  });
  // The changed text is sent, since the committed index.html names this file, but the name inside
  // it isn’t followed.
  expect(await ask('comments.json')).toEqual({ status: 200, text: '["users.json"]' });
  expect(await ask('prices.json')).toEqual({ status: 200, text: '[30]' });
  for (const path of ['settings.json', 'users.json']) {
    expect([path, (await ask(path)).status]).toEqual([path, 404]);
  }
});

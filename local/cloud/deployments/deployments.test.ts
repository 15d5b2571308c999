/*
 * Runs the publishing service end to end: a test commits files to a temporary project, publishes
 * the commit, waits until the deployment has a certain status, and then requests the app at its
 * address as a browser would. All tests share one service with one data folder, and several of
 * them restart it, so state from earlier tests is still there in later ones. The first test relies
 * on its position, because it waits until the deployments folder contains nothing but its own live
 * version. Much of the cleanup happens in the background, so the tests poll for processes and
 * folders to disappear.
 */
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, it, onTestFinished } from 'vitest';
import { isAlive } from '../../../tests/find-processes';
import { createTestCheckout } from '../test-service';
import {
  createPublishableTestProject,
  createTestServerFiles,
  requestLikeBrowser,
  sendMessageOverHttpUpgrade,
  startTestPublishingService,
} from './deployment-fixture';

const { service, host, stranger, open, close } = await startTestPublishingService({
  checksPages: true,
});
afterAll(close);

/**
 * The test server answers with its name, its process ID and the requested path, so `first 4711
 * /basket` gives 4711.
 */
const pidIn = (text: string) => Number(text.split(' ')[1]);
/**
 * Has no time limit of its own, so a process that never ends shows up as a timeout of the test.
 */
async function untilGone(pid: number) {
  while (isAlive(pid)) await wait(20);
}
/**
 * Each version has a folder named after the ID of its deployment, so these names can be compared
 * with IDs.
 */
const versions = () => readdirSync(join(service.dataFolder, 'deployments'));

it('an app keeps its address when a new version is published, and can be taken offline', async () => {
  const shop = await open('Café & Söhne');
  const port = new URL(service.address).port;
  const first = await shop.until(
    await shop.publish(shop.commit(createTestServerFiles('first'))),
    'live',
  );
  // In the address, the accents of “Café & Söhne” are dropped, and the characters between the two
  // words become a single hyphen.
  expect(first).toMatchObject({
    deployed: true,
    cloud_run_uri: `http://cafe-sohne.localhost:${port}`,
  });
  const address = String(first.cloud_run_uri);
  const seen = await requestLikeBrowser(`${address}/basket`);
  expect(seen.text).toMatch(/^first \d+ \/basket$/);
  expect(await sendMessageOverHttpUpgrade(address, 'Anybody there?')).toBe('Anybody there?');

  // This build prints a line and ends with code 3, so the deployment fails before any app is
  // started. The error has to contain both the exit code and the printed line.
  const unbuilt = {
    ...createTestServerFiles('second'),
    'package.json': JSON.stringify({
      scripts: { build: 'echo "Error: no such module"; exit 3', start: 'node server.js' },
    }),
  };
  expect(await shop.until(await shop.publish(shop.commit(unbuilt)), 'failed')).toMatchObject({
    failure_stage: 'building',
    error: 'npm run build ended with exit code 3: Error: no such module',
    runner_output: expect.stringContaining('$ npm run build'),
  });
  // This version gets through the build, but its server throws an error as soon as it starts. The
  // failure therefore belongs to the later stage `deploying`, and the output of the app has to be
  // in the log.
  const broken = { ...createTestServerFiles(''), 'server.js': 'throw new Error("no database")' };
  expect(await shop.until(await shop.publish(shop.commit(broken)), 'failed')).toMatchObject({
    failure_stage: 'deploying',
    runner_output: expect.stringContaining('no database'),
  });
  // Neither of the two failed deployments may have replaced the version that was live before.
  expect((await requestLikeBrowser(address)).text).toContain('first');

  const second = await shop.until(
    await shop.publish(shop.commit(createTestServerFiles('second'))),
    'live',
  );
  expect(second.cloud_run_uri).toBe(address);
  expect((await requestLikeBrowser(address)).text).toContain('second');
  // `seen` was answered by the first version, whose process has to end once the second version has
  // taken over.
  await untilGone(pidIn(seen.text));

  // After a restart of the service, the app starts when the first visitor comes.
  await service.restart();
  const again = await requestLikeBrowser(address);
  expect(again.text).toContain('second');
  // Old folders are deleted in the background. The joined names equal a single ID only when the
  // folders of the first version and of both failed ones are gone.
  while (versions().join() !== second.id) await wait(20);

  await host.json('POST', `/deployments/${second.id}/undeploy`);
  expect(await requestLikeBrowser(address)).toMatchObject({ status: 404 });
  await untilGone(pidIn(again.text));
  // The list begins with the newest deployment. Taking an app offline changes `deployed` but not
  // `status`, which still tells how the deployment ended.
  expect((await shop.list()).map(({ status, deployed }) => `${status} ${deployed}`)).toEqual([
    'live false',
    'failed false',
    'failed false',
    'live false',
  ]);
});

it('a published static site serves its pages, but no files outside its output folder', async () => {
  // This folder is outside the project, so its file must not be reachable through the site.
  const elsewhere = mkdtempSync(join(tmpdir(), 'secret-'));
  onTestFinished(() => rmSync(elsewhere, { recursive: true }));
  const secret = join(elsewhere, 'key.txt');
  writeFileSync(secret, 'secret');
  const page = await open('page');
  const run = await page.publish(
    page.commit({
      'dist/index.html': '<h1>Hello</h1>',
      'dist/style.css': 'h1 { color: red }',
      'dist/guide/index.html': 'Guide',
      'dist/.env': 'secret',
      'dist/key.txt@': secret,
      'README.md': 'secret',
    }),
  );
  const address = String((await page.until(run, 'live')).cloud_run_uri);
  // `/guide` is redirected to `/guide/`, so that relative links on that page resolve inside the
  // folder. In the last path the slash is encoded, because a URL parser would resolve a plain
  // `../` before the request is sent. Decoded, it would lead from `dist` to the README in the top
  // folder.
  const cases: [string, number, string][] = [
    ['/', 200, '<h1>Hello</h1>'],
    ['/style.css', 200, 'h1 { color: red }'],
    ['/guide/', 200, 'Guide'],
    ['/guide', 301, ''],
    // A client-side route, for which the server has no file, so it sends the first page.
    ['/products/7', 200, '<h1>Hello</h1>'],
    ['/missing.png', 404, 'Not found.\n'],
    ['/.env', 404, 'Not found.\n'],
    ['/key.txt', 404, 'Not found.\n'],
    ['/..%2fREADME.md', 404, 'Not found.\n'],
  ];
  // The path is passed to `expect` as its message, so that a failure names the case.
  for (const [path, status, text] of cases) {
    expect(await requestLikeBrowser(address + path), path).toMatchObject({ status, text });
  }
  expect((await requestLikeBrowser(`${address}/style.css`)).headers['content-type']).toContain(
    'text/css',
  );
  // Ranges count from 0 and include both ends. In `h1 { color: red }`, bytes 3 to 5 are the brace,
  // the space and the `c`.
  const part = await requestLikeBrowser(`${address}/style.css`, { Range: 'bytes=3-5' });
  expect(part).toMatchObject({ status: 206, text: '{ c' });

  const empty = await page.until(await page.publish(page.commit({ 'notes.txt': 'x' })), 'failed');
  expect(empty.error).toBe(
    'To publish this project, add a "start" script to package.json that starts a server on the port in the variable PORT, or create an index.html in the top folder or in "dist".',
  );
});

it('a project with a server cannot be published as static pages, but pages that are already live stay online', async () => {
  const page = await open('both');
  const server = "app = Flask(__name__)\n@app.get('/api/guests')\ndef guests(): ...";
  const first = await page.until(await page.publish(page.commit({ 'index.html': 'Hi' })), 'live');
  // Adds a server to the folder of a version that is already live. After the restart, the service
  // has to start this version again from that folder. The check that refuses a new deployment with
  // the same files must not take the live pages offline.
  writeFileSync(join(service.dataFolder, 'deployments', first.id, 'main.py'), server);
  await service.restart();
  const both = page.commit({ 'index.html': 'Hi', 'main.py': server });
  expect((await page.until(await page.publish(both), 'failed')).error).toContain(
    'This project has a server in main.py.',
  );
  const address = String(first.cloud_run_uri);
  expect(await requestLikeBrowser(`${address}/`)).toMatchObject({ status: 200, text: 'Hi' });
  // The source code of the server must not be served as if it were a page.
  expect(await requestLikeBrowser(`${address}/main.py`)).toMatchObject({ status: 404 });
});

it('a published app serves the latest build, even if the project contains older pages or a start script', async () => {
  const site = await open('site');
  // Publishes the files with these scripts as the next version of the same project, and returns
  // the text of its first page.
  const seen = async (files: Record<string, string>, scripts: object) => {
    const commit = site.commit({ ...files, 'package.json': JSON.stringify({ scripts }) });
    const live = await site.until(await site.publish(commit), 'live');
    return (await requestLikeBrowser(String(live.cloud_run_uri))).text;
  };
  const old = { 'dist/index.html': 'Old', 'index.html': 'Source' };
  // The build moves the file `next` to its destination, so a page with its content exists there
  // only if the build has run.
  const write = (file: string) => `mkdir -p $(dirname ${file}) && mv next ${file}`;
  const build = write('dist/shop/browser/index.html');
  expect(await seen({ next: 'New' }, { build, start: 'ng serve' })).toBe('New');
  // The built page gets a date in 2001, which makes it older than the committed `dist/index.html`.
  // Choosing the folder with the latest modification time would therefore serve “Old”.
  const copy = 'mkdir _site && cp -p index.html _site && touch -d 2001-01-01 _site/index.html';
  expect(await seen(old, { build: copy })).toBe('Source');
  const [version = ''] = (await site.list()).filter(({ deployed }) => deployed).map(({ id }) => id);
  const folder = join(service.dataFolder, 'deployments', version);
  await service.restart();
  // Copying gives the files new modification times, and `.git/HEAD` is then set to the current
  // time too. The service must still find the same output folder, so it can't derive it from these
  // times after a restart. The exchange has to happen before the next request, because that
  // request starts the app.
  cpSync(folder, `${folder}.copy`, { recursive: true });
  rmSync(folder, { recursive: true });
  renameSync(`${folder}.copy`, folder);
  utimesSync(join(folder, '.git/HEAD'), new Date(), new Date());
  expect(
    (await requestLikeBrowser(`http://site.localhost:${new URL(service.address).port}`)).text,
  ).toBe('Source');

  // There is no start script here, so the service has to recognize the built server by itself. The
  // text “Served” can only come from the running process.
  const next = `import { createServer } from 'node:http';
    createServer((_, answer) => answer.end('Served')).listen(process.env.PORT);`;
  expect(await seen({ next }, { build: write('.output/server/index.mjs') })).toBe('Served');
});

it('a published app includes the submodules and Git LFS files that are available on the user’s computer', async () => {
  const [page, part] = [await open('whole'), await open('part')];
  part.commit({ 'index.html': 'The part' });
  page.commit({ 'index.html': 'x' });
  // By default, Git refuses to clone a submodule from a local path, so the test allows this for a
  // single command.
  const allowed = ['-c', 'protocol.file.allow=always'];
  page.git(...allowed, 'submodule', '--quiet', 'add', part.folder, 'part');
  // The tree entry of a submodule whose commit was never fetched on this computer.
  const elsewhere = ['160000', page.git('rev-parse', 'HEAD'), 'unknown'].join(',');
  // Mode 160000 marks a submodule in the index. This entry has no files, and publishing has to
  // succeed in spite of it.
  page.git('update-index', '--add', '--cacheinfo', elsewhere);
  const large = 'A film';
  const id = createHash('sha256').update(large).digest('hex');
  // Git LFS sorts its objects into folders by the first two pairs of digits in their hash, so an
  // object `abcd…` is stored as `ab/cd/abcd…`.
  const store = join(page.folder, '.git/lfs/objects', id.slice(0, 2), id.slice(2, 4));
  mkdirSync(store, { recursive: true });
  writeFileSync(join(store, id), large);
  // The size in a pointer is the number of bytes in the real file, and “A film” has 6.
  const pointer = (oid: string) =>
    `version https://git-lfs.github.com/spec/v1\noid sha256:${oid}\nsize 6\n`;
  writeFileSync(join(page.folder, '.gitattributes'), '*.txt filter=lfs diff=lfs merge=lfs -text\n');
  writeFileSync(join(page.folder, 'film.txt'), pointer(id));
  // No object is stored for this hash, so the published file keeps the text of the pointer, and
  // the deployment doesn't fail.
  writeFileSync(join(page.folder, 'lost.txt'), pointer('0'.repeat(64)));
  page.git('add', '.gitattributes', 'film.txt', 'lost.txt');
  page.git('commit', '--quiet', '--message', 'Show a film');
  // With the source project removed, the files of the submodule have to come from the copy that
  // Git made inside `page.folder`.
  part.remove();
  const run = await page.publish(page.git('rev-parse', 'HEAD'));
  const address = String((await page.until(run, 'live')).cloud_run_uri);
  expect((await requestLikeBrowser(`${address}/part/`)).text).toBe('The part');
  expect((await requestLikeBrowser(`${address}/film.txt`)).text).toBe(large);
  expect((await requestLikeBrowser(`${address}/lost.txt`)).text).toBe(pointer('0'.repeat(64)));
});

it('a user can’t publish files from another user’s project folder', async () => {
  const shop = await open('own');
  const commit = shop.commit({ 'index.html': 'For the host', 'src/a.txt': 'a' });
  const worktree = join(shop.folder, '.git/chat');
  shop.git('worktree', 'add', '--quiet', '--detach', worktree);
  const other = await createPublishableTestProject(stranger, 'detour');
  onTestFinished(other.remove);
  // Git finds the repository of the host from each of these places: the top folder, a subfolder,
  // the `.git` folder and a linked worktree. The commit exists there, so a mere search for it
  // would succeed.
  const places = [shop.folder, join(shop.folder, 'src'), join(shop.folder, '.git'), worktree];
  // Registers a path as the stranger's checkout of their own project, which is how a client tells
  // the service where to look for commits.
  const name = (local_path: string) =>
    stranger.json('POST', `/chat/conversations/project-checkouts/${other.id}`, {
      checkout: { ...createTestCheckout('laptop', local_path), local_path },
    });
  for (const place of places) {
    await name(place);
    const { error } = await other.until(await other.publish(commit), 'failed');
    expect(error).toContain('was not found on this computer');
  }
  // Both projects can still be published from their own folders, which shows that the failures
  // above were caused by the location and not by the projects or the commit.
  await name(other.folder);
  await other.until(await other.publish(other.commit({ 'index.html': 'Mine' })), 'live');
  await shop.until(await shop.publish(commit), 'live');
});

it('an app that starts slowly doesn’t delay the deployment of other projects', async () => {
  const [slow, quick] = [await open('late'), await open('quick')];
  // The slow server doesn't listen until this file exists, so the test decides when the app has
  // started. The file is next to the project folder, not in it, so it isn't part of the commit.
  const go = join(slow.folder, '..', `${slow.id}.go`);
  const server = `const { existsSync } = require('node:fs');
    const timer = setInterval(() => {
      if (!existsSync(${JSON.stringify(go)})) return;
      clearInterval(timer);
      require('node:http').createServer((_, answer) => answer.end('late')).listen(process.env.PORT);
    }, 20);`;
  const first = await slow.publish(
    slow.commit({ ...createTestServerFiles(''), 'server.js': server }),
  );
  const second = await slow.publish(slow.commit({ 'index.html': 'second' }));
  const live = await quick.until(await quick.publish(quick.commit({ 'index.html': 'x' })), 'live');
  expect((await requestLikeBrowser(String(live.cloud_run_uri))).text).toBe('x');
  // The second version of the slow project has to wait until the first one is live.
  expect((await slow.list()).map(({ status }) => status)).toEqual(['queued', 'deploying']);
  // Lets the first version start, after which the second one can leave the queue.
  writeFileSync(go, '');
  await slow.until(first, 'live');
  await slow.until(second, 'live');
  rmSync(go);
});

it('a canceled build leaves no processes, and the next deployment begins', async () => {
  const slow = await open('slow');
  // The build writes the ID of its shell to this file, which also tells the test that the build is
  // running. It then starts one process in the background and one in the foreground, so ending the
  // shell alone would leave others behind.
  const note = join(slow.folder, '..', `${slow.id}.pid`);
  const build = `echo $$ > ${note}; sleep 1000 & sleep 1000`;
  const endless = {
    ...createTestServerFiles('x'),
    'package.json': JSON.stringify({ scripts: { build } }),
  };
  const commit = slow.commit(endless);
  const run = await slow.publish(commit);
  // A client that received no response repeats its request, and gets the same deployment.
  expect((await slow.publish(commit)).id).toBe(run.id);
  const next = await slow.publish(slow.commit(createTestServerFiles('next')));
  while (!existsSync(note)) await wait(20);

  // Checks that a user who isn't a member can neither see nor cancel the deployment.
  const foreign = await stranger.request('GET', `/deployments?project_id=${slow.id}`);
  expect(foreign.status).toBe(404);
  expect((await stranger.request('POST', `/deployments/${run.id}/cancel`)).status).toBe(404);

  // The file is deleted so that its return proves that the interrupted build has begun again. The
  // second restart interrupts it once more, and the service then gives up instead of trying a
  // third time.
  rmSync(note);
  await service.restart();
  while (!existsSync(note)) await wait(20);
  await service.restart();
  expect(await slow.until(run, 'failed')).toMatchObject({
    error: expect.stringContaining('twice'),
  });

  await slow.until(next, 'live');
  // The earlier deployment of this commit has ended, so publishing the commit again creates a new
  // deployment.
  const third = await slow.publish(commit);
  await slow.until(third, 'building');
  await host.json('POST', `/deployments/${third.id}/cancel`);
  expect(await slow.until(third, 'cancelled')).toMatchObject({ failure_stage: 'building' });

  // A deployment stays canceled even if the service is restarted before the build has stopped.
  const fourth = await slow.publish(commit);
  await slow.until(fourth, 'building');
  await host.json('POST', `/deployments/${fourth.id}/cancel`);
  await service.restart();
  expect(await slow.until(fourth, 'cancelled')).toMatchObject({ failure_stage: 'building' });
  rmSync(note);
});

it('the list of deployments contains the live version even if there are more than 50 newer ones', async () => {
  const shop = await open('Old');
  const commit = shop.commit({ 'index.html': 'x' });
  const live = await shop.until(await shop.publish(commit), 'live');
  // Each deployment is canceled before the next request. Otherwise, the service would return the
  // one that is under way for this commit, and the list wouldn't grow.
  for (let count = 0; count < 51; count += 1) {
    const { id } = await shop.publish(commit);
    await host.json('POST', `/deployments/${id}/cancel`);
  }
  const listed = await shop.list();
  // There are 52 deployments in total. The list contains the 50 newest and, at its end, the live
  // one, so one canceled deployment is left out.
  expect([listed.length, listed.at(-1)]).toMatchObject([51, { id: live.id, deployed: true }]);
});

it('a published app cannot send requests to the cloud service in the name of its visitor', async () => {
  const app = await open('app');
  const run = await app.publish(app.commit({ 'index.html': 'x' }));
  const origin = String((await app.until(run, 'live')).cloud_run_uri);
  // The request carries a valid token of the host, so the service can only refuse it because of
  // its origin.
  const asked = await fetch(`${service.address}/projects`, {
    headers: { Origin: origin, Authorization: `Bearer ${host.token}` },
  });
  expect(asked.status).toBe(403);
  // The service's own endpoints, such as `/health`, can't be reached at the app's address.
  expect((await requestLikeBrowser(`${origin}/health`, { Accept: '*/*' })).status).toBe(404);

  await host.json('DELETE', `/projects/${app.id}`);
  expect(await requestLikeBrowser(origin)).toMatchObject({ status: 404 });
  // The folder of the deleted project's version disappears in the background.
  while (versions().includes(run.id)) await wait(20);
});

it('the address of a deleted project is never used again', async () => {
  // Goes through the whole life of a project that is named “Bank” each time, and returns the
  // address that its app had.
  const addressOfNext = async () => {
    const bank = await open('Bank');
    const run = await bank.publish(bank.commit({ 'index.html': 'x' }));
    const address = (await bank.until(run, 'live')).cloud_run_uri;
    await host.json('DELETE', `/projects/${bank.id}`);
    return address;
  };
  const first = await addressOfNext();
  // The restart shows that the address stays reserved in stored data, not just in memory.
  await service.restart();
  expect(await addressOfNext()).not.toBe(first);
});

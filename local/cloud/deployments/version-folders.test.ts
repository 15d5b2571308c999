/*
 * Publishes two versions of a guest book app on a test service and follows the files that the app
 * writes into its own code folder. When a version's folder is deleted, these files must appear
 * under `saved-files`, in a folder whose name ends with the ID of the version. The test also
 * restarts the service in between, and finally deletes the project, which must remove the kept
 * files as well.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { requestLikeBrowser, startTestPublishingService } from './deployment-fixture';

const { service, host, open, close } = await startTestPublishingService();
afterAll(close);

/**
 * Returns the files of an app that stores its visitors' data beside its code. The start script builds both the server
 * and the pages.
 */
const guestBook = (version: string) => ({
  'package.json': JSON.stringify({
    scripts: {
      build: 'mkdir -p store dist && echo x > dist/x && echo seed | tee store/base store/log',
      start:
        'rm -r dist && mkdir -p dist lib pages && echo x | tee dist/x lib/index.js pages/x && node .',
    },
  }),
  '.gitignore': 'guests.db*\nuploads',
  'count.json': '0',
  'index.js': `const fs = require('node:fs');
    fs.mkdirSync('uploads', { recursive: true });
    fs.mkdirSync('node_modules/.cache', { recursive: true });
    fs.writeFileSync('server.pid', String(process.pid));
    fs.mkdirSync('.cache', { recursive: true });
    fs.writeFileSync('.cache/' + process.pid, '');
    if (!fs.existsSync('guests.db')) fs.writeFileSync('guests.db', '');
    require('node:http').createServer((request, answer) => {
      const name = request.url.slice(1);
      if (name) {
        fs.appendFileSync('guests.db', name);
        for (const file of ['uploads/' + name, 'store/log', 'count.json', 'node_modules/.cache/x']) {
          fs.writeFileSync(file, name);
        }
      }
      answer.end('${version}: ' + fs.readFileSync('guests.db', 'utf8'));
    }).listen(process.env.PORT, process.env.HOST);`,
});

/**
 * Maps the path of each file, relative to `folder`, to its text. The extra 1 cuts off the
 * separator, so `/a/b/store/log` in `/a/b` becomes `store/log`. Empty folders leave no trace in
 * the result.
 */
function filesIn(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.path, entry.name));
  return Object.fromEntries(
    files.map((file) => [file.slice(folder.length + 1), readFileSync(file, 'utf8')]).sort(),
  );
}

it('when an old version of an app is deleted, the files that the app saved in its code folder are kept', async () => {
  const book = await open('Guest book');
  const versions = join(service.dataFolder, 'deployments');
  const aside = join(service.dataFolder, 'saved-files', book.id);
  const publish = async (words: string) =>
    book.until(await book.publish(book.commit(guestBook(words))), 'live');
  // Returns null if nothing was kept for the version. The names begin with a date, so only their
  // end is compared with the ID.
  const keptOf = ({ id }: { id: string }) => {
    const name = readdirSync(aside).find((place) => place.endsWith(id));
    return name ? filesIn(join(aside, name)) : null;
  };
  // The files expected after a single visit to `/name`. `store/base` is included although only the
  // build writes it. `server.pid`, `.cache` and `node_modules/.cache` are missing on purpose: the
  // app writes them, but they must not be kept.
  const saved = (name: string) => ({
    'count.json': name,
    'guests.db': name,
    'store/base': 'seed\n',
    'store/log': name,
    [`uploads/${name}`]: name,
  });

  const first = await publish('first');
  const address = String(first.cloud_run_uri);
  await requestLikeBrowser(`${address}/ann`);
  const savedNames = async () => {
    const asked = `/deployments/saved-files?project_id=${book.id}`;
    return (await host.json<{ names: string[] }>('GET', asked)).names.sort();
  };
  // `count.json` is listed although it is committed, because the visit has changed it from `0` to
  // `ann`. The start script also fills `dist` and `lib`, which must not be listed.
  expect(await savedNames()).toEqual(['count.json', 'guests.db', 'pages', 'store', 'uploads']);
  const second = await publish('second');
  // The address has no name at its end, so the server only reads `guests.db`, which it has just
  // created empty. This shows that the new version begins without the entry of `ann`.
  expect((await requestLikeBrowser(address)).text).toBe('second: ');
  expect(await savedNames()).toEqual(['guests.db']);
  // The old folder may disappear some time after the second version is live, so the test has to
  // wait for it.
  await eventually(() => expect(readdirSync(versions)).toEqual([second.id]));
  const ofFirst = { ...saved('ann'), 'pages/x': 'x\n' };
  expect(keptOf(first)).toEqual(ofFirst);
  const [, told] = (await book.list()) as { saved_files?: { folder: string } }[];
  expect(filesIn(told?.saved_files?.folder ?? '')).toEqual(ofFirst);

  // Simulates an older service, which didn't record the files that a build created.
  const note = join(versions, second.id, '.git/built-files.json');
  rmSync(note);
  await service.restart();
  await eventually(() => expect(existsSync(note)).toBe(true));
  // This visit comes after the note exists again, so the files it writes are newer than the note.
  await requestLikeBrowser(`${address}/bob`);
  await host.json('POST', `/deployments/${second.id}/undeploy`);
  await eventually(() => expect(readdirSync(versions)).toEqual([]));
  // `guests.db` contains only `bob`, since the second version never received the earlier entry.
  // Unlike for the first version, `pages/x` is not expected.
  expect(keptOf(second)).toEqual(saved('bob'));
  await service.restart();
  expect(keptOf(first)).toEqual(ofFirst);

  await host.json('DELETE', `/projects/${book.id}`);
  await eventually(() => expect(existsSync(aside)).toBe(false));
});

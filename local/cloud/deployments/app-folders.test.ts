/*
 * Checks where published apps are kept on disk: in a visible folder below the home folder, with
 * links left in the data folder, or in the data folder itself when moving fails. The first test
 * drives the whole publishing service through a restart with a real app, while the others call
 * `openAppFolders` directly on temporary folders and damage or repeat its work between calls.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '../../../tests/eventually';
import type { CloudServiceOptions } from '../cloud-service';
import { openAppFolders } from './app-folders';
import { requestLikeBrowser, startTestPublishingService } from './deployment-fixture';

function createFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'app-folders-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** Starts from the absolute path at which it was built, as virtual environments of Python do. */
const APP = {
  'package.json': JSON.stringify({
    scripts: { build: 'pwd > place', start: 'node "$(cat place)/server.js"' },
  }),
  'server.js': `const { appendFileSync, readFileSync } = require('node:fs');
    const guests = process.env.DATA_DIR + '/guests';
    appendFileSync(guests, 'Ada ');
    appendFileSync(__dirname + '/visits', 'x');
    require('node:http').createServer((request, response) => {
      response.end([__dirname, guests, readFileSync(guests, 'utf8')].join('\\n'));
    }).listen(process.env.PORT, process.env.HOST);`,
};

it('the apps of an existing installation and their data move to the home folder when the service starts', async () => {
  const home = createFolder();
  // The home folder is added to this same object later, just before the restart, so the first
  // version is built and run in the data folder.
  const options: Partial<CloudServiceOptions> = {};
  const { service, open, close } = await startTestPublishingService({ options });
  // Vitest runs these callbacks in reverse order, so the service closes before the home folder is
  // removed.
  onTestFinished(close);
  const shop = await open('Shop');
  const publish = async () => shop.until(await shop.publish(shop.commit(APP)), 'live');
  const first = await publish();
  const readPage = async () => (await requestLikeBrowser(String(first.cloud_run_uri))).text;
  const pageIn = (folder: string, version: string, guests: string) =>
    [
      join(folder, 'deployments', version),
      join(folder, 'app-data', shop.id, 'guests'),
      guests,
    ].join('\n');
  expect(await readPage()).toBe(pageIn(service.dataFolder, first.id, 'Ada '));

  options.homeFolder = home;
  await service.restart();
  const apps = join(home, 'vostrel-apps');
  // The start script still goes to the old absolute path in `place`, which works through the link,
  // while Node reports the real folder. The second `Ada ` shows that the earlier data came along.
  expect(await readPage()).toBe(pageIn(apps, first.id, 'Ada Ada '));
  expect(statSync(apps).mode & 0o777).toBe(0o700);

  const second = await publish();
  expect(await readPage()).toBe(pageIn(apps, second.id, 'Ada Ada Ada '));
  // The replaced version is deleted only some time after its successor is live, hence the polling.
  await eventually(() => expect(readdirSync(join(apps, 'deployments'))).toEqual([second.id]));
  const [savedFiles = ''] = readdirSync(join(apps, 'saved-files', shop.id));
  // The first version started twice, before and after the restart, and each start added one `x` to
  // its code folder.
  expect(readFileSync(join(apps, 'saved-files', shop.id, savedFiles, 'visits'), 'utf8')).toBe('xx');
});

it('published apps stay in the data folder if they can’t be moved', async () => {
  const complaint = vi.spyOn(console, 'error').mockReturnValue();
  const dataFolder = createFolder();
  mkdirSync(join(dataFolder, 'app-data/shop'), { recursive: true });
  // The home folder doesn't exist, so the rename into it fails, and the error is logged once
  // instead of being thrown.
  const folders = await openAppFolders(dataFolder, join(dataFolder, 'missing'));
  expect(folders.appData).toBe(join(dataFolder, 'app-data'));
  expect(existsSync(join(folders.appData, 'shop'))).toBe(true);
  expect(complaint).toHaveBeenCalledOnce();
});

it('an interrupted move of published apps is continued', async () => {
  const home = createFolder();
  const dataFolder = createFolder();
  const { appData } = await openAppFolders(dataFolder, home);
  writeFileSync(join(appData, 'guests'), '');
  // The folder has been moved, but the link is missing.
  rmSync(join(dataFolder, 'app-data'));
  // Creating the existing folder again changes nothing, so only the link is added and `guests`
  // survives.
  expect((await openAppFolders(dataFolder, home)).appData).toBe(appData);
  // The folder hasn't been moved yet.
  rmSync(join(dataFolder, 'app-data'));
  renameSync(appData, join(dataFolder, 'app-data'));
  expect((await openAppFolders(dataFolder, home)).appData).toBe(appData);
  expect(readdirSync(appData)).toEqual(['guests']);
});

it('two data folders never share the folder for published apps, because each deletes unknown apps', async () => {
  const home = createFolder();
  const first = await openAppFolders(createFolder(), home);
  // The first folder already has subfolders, so renaming an empty one onto it fails and the next
  // number is tried.
  const second = await openAppFolders(createFolder(), home);
  expect(first.appData).toBe(join(home, 'vostrel-apps/app-data'));
  expect(second.appData).toBe(join(home, 'vostrel-apps-2/app-data'));
});

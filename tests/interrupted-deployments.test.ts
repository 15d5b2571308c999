/*
 * Kills the cloud service at different moments of a deployment, and checks that the published app
 * and the files it has written survive. The test runs the built service as a separate process on a
 * temporary data folder and publishes a small guest book once. Then, for each moment, it saves a
 * guest, publishes a change, kills the service and starts it again on the same folder. Nothing but
 * that folder carries over from one service process to the next.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import {
  createPublishableTestProject,
  requestLikeBrowser,
} from '../local/cloud/deployments/deployment-fixture';
import { eventually } from './eventually';

/**
 * This is the built release, so the build has to run before this test.
 */
const program = join(
  dirname(dirname(fileURLToPath(import.meta.url))),
  'dist/release/local/cloud.js',
);

/**
 * The files of an app that saves the names of its visitors next to its code. Each step of its deployment takes a
 * moment.
 */
const guestBook = {
  '.gitignore': 'guests',
  'package.json': JSON.stringify({ scripts: { build: 'sleep 0.3', start: 'node server.js' } }),
  'server.js': `const { mkdirSync, writeFileSync } = require('node:fs');
    let isFirst = true;
    const server = require('node:http').createServer((request, answer) => {
      const name = request.url.slice(1);
      mkdirSync('guests', { recursive: true });
      if (name) writeFileSync('guests/' + name, name);
      setTimeout(() => answer.end('Welcome'), isFirst ? 300 : 0);
      isFirst = false;
    });
    setTimeout(() => server.listen(process.env.PORT, process.env.HOST), 300);`,
};

it('a published app and its stored files survive when the cloud service is killed at any step of a deployment', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'killed-'));
  let service: ChildProcess;
  async function start(): Promise<string> {
    service = spawn(process.execPath, [program, '--data', folder, '--mode', 'test'], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // The service announces itself with a line of JSON on its standard output, which contains the
    // address. Waiting for it also ensures that no request is sent too early.
    const [line] = await once(createInterface(service.stdout as NodeJS.ReadableStream), 'line');
    return JSON.parse(line).address;
  }
  async function kill() {
    // A service that was already killed won't emit `exit` again, so the cleanup would wait forever
    // if the test failed between a kill and the next start.
    if (service.signalCode) return;
    // Listens before killing, so the event can't be missed.
    const ended = once(service, 'exit');
    service.kill('SIGKILL');
    await ended;
  }
  // The address is read only here. Later starts ignore theirs, so the test also relies on the
  // service returning at the same address.
  const address = await start();
  onTestFinished(async () => {
    await kill();
    await removeFolderWithRetries(folder);
  });
  const signedIn = await fetch(`${address}/auth/dev-login`, {
    method: 'POST',
    body: JSON.stringify({ profile: 'host' }),
  });
  const { access_token } = (await signedIn.json()) as { access_token: string };
  const project = await createPublishableTestProject(
    {
      async json<Answer>(method: string, path: string, body?: unknown) {
        const headers = { Authorization: `Bearer ${access_token}` };
        const answer = await fetch(address + path, { method, headers, body: JSON.stringify(body) });
        return (await answer.json()) as Answer;
      },
    },
    'book',
  );
  onTestFinished(project.remove);

  const first = await project.until(await project.publish(project.commit(guestBook)), 'live');
  const app = String(first.cloud_run_uri);
  const guests: string[] = [];
  // Searches the whole data folder, because the place of an app's files may change with a
  // deployment. A file that exists in two places is listed twice and makes the comparison fail,
  // just like a lost one.
  const savedGuests = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && basename(entry.path) === 'guests')
      .map((entry) => readFileSync(join(entry.path, entry.name), 'utf8'));

  // The status to wait for, and how many milliseconds to wait after it before the kill. The last
  // entry hits the work that continues shortly after the app has gone live.
  const moments: [string, number][] = [
    ['preparing', 0],
    ['building', 0],
    ['deploying', 0],
    ['verifying', 0],
    ['live', 0],
    ['live', 100],
  ];
  for (const [status, laterMs] of moments) {
    const guest = `${status}-${laterMs}`;
    expect((await requestLikeBrowser(`${app}/${guest}`)).status).toBe(200);
    guests.push(guest);
    // Adds a file named "guest" with a different content each time, such as "building-0", so that
    // every commit contains a change.
    const run = await project.publish(project.commit({ ...guestBook, guest }));
    await project.until(run, status);
    await wait(laterMs);
    await kill();
    // Compares while the service is down: the files must already be complete on the disk, without
    // a restart that restores them. Both lists are sorted because folders are read in no
    // particular order.
    await eventually(() => expect(savedGuests().sort()).toEqual(guests.toSorted()));
    await start();
    expect(await requestLikeBrowser(app), guest).toMatchObject({ status: 200, text: 'Welcome' });
    // The interrupted deployment itself must be completed after the restart, not just the previous
    // version kept.
    await project.until(run, 'live');
  }
  const aside = join(folder, 'saved-files', project.id);
  // Expects one entry for each of the six repeated deployments; the first one, before the loop,
  // adds none.
  await eventually(() => expect(readdirSync(aside)).toHaveLength(moments.length));
  expect(savedGuests().sort()).toEqual(guests.toSorted());
});

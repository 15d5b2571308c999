/*
 * Tests the instance lock with real processes, because the lock has to work between separate
 * programs. A small program is bundled once, then started as often as a test needs. It tries to
 * lock the folder given as its first argument and prints JSON lines: whether it got the lock, and
 * each command line that later starts send to it. The tests read these lines in order, while
 * notices for the user arrive separately as messages over the IPC channel.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';

let folder: string;
let program: string;
const started: ChildProcess[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'instance-lock-'));
  program = join(folder, 'start.mjs');
  // The program silences `console.info`, so that its standard output has only lines that
  // `readLine` can parse. After SIGTERM it stays alive for two more seconds, which gives a test
  // time to start another process while the lock is still held.
  await build({
    stdin: {
      contents: `
        import { createInstanceLock } from './instance-lock';
        console.info = () => {};
        const say = (word) => console.log(JSON.stringify(word));
        const lock = createInstanceLock((launch) => say(launch));
        const isAlone = await lock.acquire(process.argv[2]);
        say(isAlone);
        process.on('SIGTERM', () => {
          lock.markAsEnding();
          say('ending');
          setTimeout(() => process.exit(), 2000);
        });
        if (isAlone) setInterval(() => {}, 1000);`,
      resolveDir: import.meta.dirname,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
});

afterAll(async () => {
  // SIGKILL can't be handled, so it also ends a program whose SIGTERM handler would keep it
  // running for a while.
  for (const child of started) child.kill('SIGKILL');
  await rm(folder, { recursive: true });
});

function start(userDataFolder: string, ...more: string[]) {
  const child = spawn(process.execPath, [program, userDataFolder, ...more], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  started.push(child);
  const startScriptMessages: string[] = [];
  child.on('message', ({ line }: { line: string }) => startScriptMessages.push(line));
  // All calls of `readLine` for a process share this iterator, so each call returns the next line.
  // Once the output has ended, they return null.
  const lines = createInterface({ input: child.stdout as Readable })[Symbol.asyncIterator]();
  return {
    child,
    startScriptMessages,
    readLine: async () => JSON.parse((await lines.next()).value ?? 'null'),
  };
}

it('only one of several processes that start at the same time gets the single-instance lock', async () => {
  const userDataFolder = join(folder, 'contested');
  const links = Array.from({ length: 8 }, (_, index) => `vostrel-dev://invite/${index}`);
  for (let round = 0; round < 3; round++) {
    const starts = links.map((link) => start(userDataFolder, link));
    const answers = await Promise.all(starts.map(({ readLine }) => readLine()));
    // Finds the process that got the lock. The other processes in this test print `false`.
    const won = answers.findIndex((answer) => answer !== false);
    expect(answers.filter((answer) => answer === false)).toHaveLength(7);
    const { child, readLine } = starts[won] as (typeof starts)[number];
    // The winner prints 8 lines: `true` and 7 command lines. The first line may already be a
    // command line, because another process can connect before `acquire` has returned in the
    // winner.
    const heard = [answers[won]];
    while (heard.length < 8) heard.push(await readLine());
    const told = heard.filter((word) => word !== true).map((launch) => launch.arguments.at(-1));
    expect(told.sort()).toEqual(links.filter((_, index) => index !== won));
    // The winner gets no chance to clean up, so the next round also checks that the lock of a
    // killed process can be acquired again.
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
});

it('a later start passes all its arguments to the running instance, unless that instance is quitting', async () => {
  const userDataFolder = join(folder, 'ending');
  const first = start(userDataFolder);
  expect(await first.readLine()).toBe(true);
  // These 1.2 million characters arrive in several chunks, which the receiver must join until the
  // final line break. They are split into 12 arguments because Linux limits the length of a single
  // one.
  const long = Array.from({ length: 12 }, () => 'x'.repeat(100_000));
  expect(await start(userDataFolder, ...long).readLine()).toBe(false);
  // The first two arguments are the program's path and the user-data folder.
  expect((await first.readLine()).arguments.slice(2)).toEqual(long);

  first.child.kill('SIGTERM');
  expect(await first.readLine()).toBe('ending');
  // The new process is told `ending` and tries again every 100 ms, until the first process has
  // exited and the lock is free.
  expect(await start(userDataFolder).readLine()).toBe(true);
  // Null means that the output ended without another line, so the quitting instance didn't report
  // the new command line as a second launch.
  expect(await first.readLine()).toBeNull();
});

it('if the application was rebuilt while it is running, a second start explains how to open the new version', async () => {
  const userDataFolder = join(folder, 'updated');
  expect(await start(userDataFolder).readLine()).toBe(true);
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [builtAt, advice] of [
    [Date.now() - 60_000, /its window\.$/],
    [
      Date.now() + 1,
      /its window\. To get the new version, quit Vostrel, wait a minute, and run npm start again\.$/,
    ],
  ] as const) {
    // The second process inherits this variable and compares it with the modification time of the
    // running instance's socket file. A build from a minute ago is older than that file, so the
    // notice has no advice; a later build adds it.
    vi.stubEnv('VOSTREL_BUILT_AT', String(builtAt));
    const second = start(userDataFolder);
    await once(second.child, 'close');
    expect(second.startScriptMessages).toEqual([expect.stringMatching(advice)]);
  }
});

it('a second instance of the application detects the first instance, even if the user data folder is opened through a symbolic link', async () => {
  const link = join(folder, 'link');
  await symlink(folder, link);
  const first = start(folder);
  expect(await first.readLine()).toBe(true);
  // Another folder has its own lock, even while the first instance is running.
  expect(await start(join(folder, 'another')).readLine()).toBe(true);

  const second = start(link, 'vostrel-dev://auth/return?"x"');
  expect(await second.readLine()).toBe(false);
  // The message keeps the path as it was typed, with the symbolic link. Only the name of the lock
  // uses the resolved path.
  expect(await first.readLine()).toEqual({
    arguments: [program, link, 'vostrel-dev://auth/return?"x"'],
    workingFolder: folder,
  });
});

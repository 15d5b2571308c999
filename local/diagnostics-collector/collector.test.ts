/*
 * Runs the log collector on real log files in a temporary folder. The tests write records through
 * `RawLogStore`, let the collector take its turns, and then search the batches in `sent`. The
 * variable `answer` decides whether an upload succeeds, returns an error status or throws.
 */
import { readdirSync, rmSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { RawLogStore } from '../../app/main/diagnostics/raw-log-store';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { Collector } from './collector';

const ACCEPT = async () => 200;
const FAIL = async (): Promise<number> => {
  throw new Error('The service is away.');
};

let folder: string;
let logs: RawLogStore;
let sent: Buffer[];
let answer: () => Promise<number>;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'collector-'));
  logs = new RawLogStore({ rootDir: join(folder, 'logs'), maxSegmentBytes: 2000 });
  sent = [];
  answer = ACCEPT;
});
afterEach(async () => {
  await logs.close();
  await removeFolderWithRetries(folder);
});

/**
 * Starts a new log collector, as after a restart. It reads from the disk which records earlier collectors have sent.
 */
const startCollector = (onListed = () => {}) =>
  new Collector({
    logFolder: join(folder, 'logs'),
    storageFolder: folder,
    homeFolder: '/home/ada',
    flushMs: 0,
    // Records the batch before answering, so failed attempts also appear in `sent`.
    upload: (batch) => {
      sent.push(Buffer.from(batch));
      return answer();
    },
    now: () => {
      // The collector calls `now` after listing the log files and before reading them, so the test changes the files
      // here.
      onListed();
      return Date.now() + 60_000;
    },
  });

const write = async (...messages: string[]) => {
  for (const message of messages) logs.write('main', 'none', 'warn', message);
  await logs.flush();
};
/**
 * Repeats turns until one returns false because nothing is left to send. An error from a turn ends
 * the loop and reaches the test.
 */
const sendAll = async (collector: Collector) => {
  while (await collector.turn()) {}
};
/**
 * Splitting at n occurrences gives n + 1 parts. Joining the batches first also finds a text that
 * is divided between two of them.
 */
const timesSent = (text: string) => Buffer.concat(sent).toString('latin1').split(text).length - 1;

it('every log record is sent exactly once, even if the service fails or the collector is restarted', async () => {
  const lines = Array.from({ length: 9 }, (_, index) => `line-${index} ${'.'.repeat(500)}`);
  await write(...lines.slice(0, 3));
  const first = startCollector();
  await sendAll(first);
  await write(...lines.slice(3, 6));
  answer = FAIL;
  await expect(first.turn()).rejects.toThrow('away');
  await write(...lines.slice(6));
  answer = async () => 503;
  await expect(startCollector().turn()).rejects.toThrow('503');
  answer = ACCEPT;
  await sendAll(startCollector());

  // The three attempts are equal although more lines were written after the first of them. A batch
  // that wasn't accepted is repeated unchanged, even by a new collector.
  const [, lost, refused, taken] = sent;
  expect(refused).toEqual(lost);
  expect(taken).toEqual(lost);
  // Removes the two failed attempts, so that each line should now be found once.
  sent.splice(1, 2);
  expect(lines.map((_, index) => timesSent(`line-${index}`))).toEqual(lines.map(() => 1));
});

it('the collector skips a log file that is deleted just before it is read', async () => {
  await write('line');
  const logFolder = join(folder, 'logs');
  const deleteLogs = () => {
    for (const name of readdirSync(logFolder)) rmSync(join(logFolder, name));
  };
  expect(await startCollector(deleteLogs).turn()).toBe(false);
});

it('log records are sent without personal data, in batches below the size limit', async () => {
  // Each `ä` takes two bytes in UTF-8, so one message has about 300,000 bytes and exceeds the
  // limit of 262,144 by itself.
  const long = `ada@example.org\n/home/ada/shop\n${'ä'.repeat(150_000)}`;
  await write(long);
  await write(long, 'the end');
  await sendAll(startCollector());
  expect(sent.length).toBeGreaterThan(1);
  expect(Math.max(...sent.map(({ length }) => length))).toBeLessThan(262_144);
  // The name occurs in both the email address and the home folder. The folder is shortened to `~`,
  // which appears twice because the long message was written twice.
  expect(timesSent('ada')).toBe(0);
  expect(timesSent('~/shop')).toBe(2);
  expect(timesSent('the end')).toBe(1);
});

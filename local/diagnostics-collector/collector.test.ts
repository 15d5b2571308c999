import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { RawLogStore } from '../../app/main/diagnostics/raw-log-store';
import { removeFolder } from '../../base/node/remove-folder-fixture';
import { Collector } from './collector';

const TAKEN = async () => 200;
const AWAY = async (): Promise<number> => {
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
  answer = TAKEN;
});
afterEach(async () => {
  await logs.close();
  await removeFolder(folder);
});

/** Each has only the disk to know what the one before did. */
const startCollector = () =>
  new Collector({
    logFolder: join(folder, 'logs'),
    storageFolder: folder,
    homeFolder: '/home/ada',
    flushMs: 0,
    upload: (batch) => {
      sent.push(Buffer.from(batch));
      return answer();
    },
    // No file is in the writing.
    now: () => Date.now() + 60_000,
  });

const write = async (...messages: string[]) => {
  for (const message of messages) logs.write('main', 'none', 'warn', message);
  await logs.flush();
};
const sendAll = async (collector: Collector) => {
  while (await collector.turn()) {
    // There may be more.
  }
};
const timesSent = (text: string) => Buffer.concat(sent).toString('latin1').split(text).length - 1;

it('sends every record once, whatever becomes of files, service and itself', async () => {
  const lines = Array.from({ length: 9 }, (_, index) => `line-${index} ${'.'.repeat(500)}`);
  await write(...lines.slice(0, 3));
  const first = startCollector();
  await sendAll(first);
  await write(...lines.slice(3, 6));
  answer = AWAY;
  await expect(first.turn()).rejects.toThrow('away');
  await write(...lines.slice(6));
  answer = async () => 503;
  await expect(startCollector().turn()).rejects.toThrow('503');
  answer = TAKEN;
  await sendAll(startCollector());

  const [, lost, refused, taken] = sent;
  expect(refused).toEqual(lost);
  expect(taken).toEqual(lost);
  sent.splice(1, 2);
  expect(lines.map((_, index) => timesSent(`line-${index}`))).toEqual(lines.map(() => 1));
});

it('cleans what it sends, and cuts it into batches that are taken', async () => {
  const long = `ada@example.org\n/home/ada/shop\n${'ä'.repeat(150_000)}`;
  await write(long);
  await write(long, 'the end');
  await sendAll(startCollector());
  expect(sent.length).toBeGreaterThan(1);
  expect(Math.max(...sent.map(({ length }) => length))).toBeLessThan(262_144);
  expect(timesSent('ada')).toBe(0);
  expect(timesSent('~/shop')).toBe(2);
  expect(timesSent('the end')).toBe(1);
});

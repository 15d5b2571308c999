/*
 * Tests the log store against real files in a temporary folder, with a fixed launch ID and clock
 * so that whole lines can be compared. Each test opens a store, writes records, and flushes before
 * it reads the files, because writing only queues a record. Small size limits, a missing or
 * blocked folder and an append function that never finishes bring about the rarer cases.
 */
import { mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RawLogStore, type RawLogStoreOptions } from './raw-log-store';

/**
 * Must have the 36 characters of a UUID, because rotated files are recognized by a pattern that
 * expects them in the name.
 */
const LAUNCH = '0a1b2c3d-0000-4000-8000-000000000001';
const TIME = Date.UTC(2026, 0, 2, 3, 4, 5, 6);

let rootDir: string;
beforeEach(async () => {
  // The inner folder doesn't exist yet, so the store has to create it, and a test can put a file
  // in its place.
  rootDir = join(await mkdtemp(join(tmpdir(), 'raw-log-')), 'raw');
});
afterEach(() => rm(join(rootDir, '..'), { recursive: true }));

const open = (options: Partial<RawLogStoreOptions> = {}) =>
  new RawLogStore({ rootDir, launchId: LAUNCH, now: () => TIME, ...options });
const read = (name: string) => readFile(join(rootDir, name), 'utf8');
const header = (number: number, source: string, level: string) =>
  `[2026-01-02T03:04:05.006Z] [launch=${LAUNCH}] [record=${number}] [source=${source}] [stream=none] [level=${level}]`;

it('RawLogStore writes records with headers and indented lines to private files', async () => {
  const store = open();
  store.write('main', 'none', 'warn', 'a\r\nb\nc\rd');
  store.write('renderer', 'none', 'info', '');
  await store.flush();
  // The launch marker takes number 0, so the first record of the test has number 1. A lone
  // carriage return isn't a line break here and stays as it is.
  expect(await read('main.log')).toBe(
    `${header(0, 'app', 'info')} launch marker\n${header(1, 'main', 'warn')} a\n  b\n  c\rd\n`,
  );
  expect(await read('renderer.log')).toBe(`${header(2, 'renderer', 'info')} \n`);
  expect((await stat(store.paths.main)).mode & 0o777).toBe(0o600);
  expect((await stat(rootDir)).mode & 0o777).toBe(0o700);
});

it('RawLogStore truncates a long message without splitting a character', async () => {
  const store = open();
  await store.flush();
  // Each "ä" takes two bytes, so the message has 400,000 bytes and must be cut.
  store.write('sidecar', 'none', 'info', 'ä'.repeat(200_000));
  await store.flush();
  const line = (await read('sidecar.log')).trimEnd();
  expect(line).not.toContain('\uFFFD');
  // If the space left for the message is an odd number of bytes, the cut moves back by one to keep
  // the last character whole.
  expect(262_144 - Buffer.byteLength(line)).toBeLessThan(2);
});

it('RawLogStore assigns no record numbers to log records that are dropped because the queue is full', async () => {
  const store = open();
  await store.flush();
  const accepted = Array.from({ length: 5 }, () =>
    store.write('main', 'none', 'info', 'x'.repeat(250_000)),
  );
  // Four records of just over 250,000 bytes fit into the queue's 1,048,576 bytes, and a fifth
  // doesn't. The accepted ones get the numbers 1 to 4, so the next record is number 5.
  expect(accepted).toEqual([true, true, true, true, false]);
  await store.flush();
  store.write('main', 'none', 'info', 'next');
  await store.flush();
  expect(await read('main.log')).toContain(`${header(5, 'main', 'info')} next`);
});

it('RawLogStore keeps at most four files for each source, and removes old ones', async () => {
  // A record here takes 278 bytes including its header, so two never fit into 300 bytes and each
  // write rotates the file first.
  const first = open({ maxSegmentBytes: 300 });
  for (let index = 0; index < 9; index++) {
    first.write('main', 'none', 'info', `${index} ${'.'.repeat(150)}`);
    await first.flush();
  }
  const files = (await readdir(rootDir)).filter((name) => name.startsWith('main'));
  // Three rotated files and the active one.
  expect(files).toHaveLength(4);
  expect(await read('main.log')).toContain('] 8 .');

  // Simulates a log file that was left behind by a crash. The next start renames it.
  await writeFile(join(rootDir, 'sidecar.log'), 'left');
  await writeFile(join(rootDir, 'notes.txt'), '');
  // `utimes` expects seconds. Eight days is one more than the default maximum age, and expiry
  // applies to any regular file in the folder, whatever its name.
  const old = TIME / 1000 - 8 * 24 * 60 * 60;
  await utimes(join(rootDir, 'notes.txt'), old, old);
  open();
  expect(await read(`sidecar.${LAUNCH}.0.log`)).toBe('left');
  expect(await readdir(rootDir)).not.toContain('notes.txt');
  expect((await readdir(rootDir)).filter((name) => name.startsWith('main'))).toHaveLength(4);
});

it('RawLogStore reports only the first failure, and recovers when the disk works', async () => {
  const onWriteFailure = vi.fn();
  // A regular file at the folder's path makes both the setup and later appends fail.
  await writeFile(rootDir, 'no folder');
  const store = open({ onWriteFailure });
  expect(store.write('main', 'none', 'info', 'lost')).toBe(true);
  await store.flush();
  store.flushNow();
  expect(onWriteFailure).toHaveBeenCalledTimes(1);

  await rm(rootDir);
  // Opening another store creates the folder. The first store then works again, because it opens
  // its file by path for each append.
  open();
  store.write('main', 'none', 'info', 'found');
  await store.flush();
  expect(await read('main.log')).toContain('found');
});

it('RawLogStore keeps logging after a full log file was deleted', async () => {
  const store = open({ maxSegmentBytes: 300, onWriteFailure: () => {} });
  await store.flush();
  await rm(store.paths.main);
  for (const word of ['first', 'second']) {
    store.write('main', 'none', 'info', word.padEnd(150, '.'));
    await store.flush();
  }
  expect(await read('main.log')).toContain('second');
  // The failed rename had already used up index 0, so the next rotation gets index 1.
  expect(await read(`main.${LAUNCH}.1.log`)).toContain('first');
});

it('RawLogStore writes all pending records when the process ends', async () => {
  // The append never finishes, so the first two records stay in flight while the third waits in
  // the queue. `flushNow` has to write both groups, the older one first.
  const store = open({ append: () => new Promise(() => {}) });
  store.write('main', 'none', 'info', 'on its way');
  void store.flush();
  store.write('main', 'none', 'error', 'the last word');
  store.flushNow();
  expect((await read('main.log')).match(/(launch marker|on its way|the last word)$/gm)).toEqual([
    'launch marker',
    'on its way',
    'the last word',
  ]);
});

it('RawLogStore discards queued records when it is closed, and rejects new ones', async () => {
  const store = open();
  await store.flush();
  store.write('main', 'none', 'info', 'unwanted');
  await store.close(true);
  expect(store.write('main', 'none', 'info', 'late')).toBe(false);
  expect(await read('main.log')).not.toMatch(/unwanted|late/);
});

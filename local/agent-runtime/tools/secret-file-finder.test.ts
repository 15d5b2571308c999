/*
 * Runs one finder against a real temporary folder, adding a file and searching again after each,
 * so that an outdated cache entry would show up as a missing path. Midway the clock moves forward,
 * so that the folders count as settled and later searches start from cached content.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { SecretFileFinder } from './secret-file-finder';

it('the search for secret files finds new ones, even in folders that were already searched', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'files-of-secrets-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const inside = join(folder, 'server/config');
  await mkdir(inside, { recursive: true });
  const files = new SecretFileFinder();
  const expected: string[] = [];
  const add = async (name: string) => {
    expected.push(join(inside, name));
    await writeFile(join(inside, name), '');
    expect((await files.find(folder)).sort()).toEqual(expected.sort());
  };
  await add('a.pem');
  await add('b.pem');
  // Only `Date` is faked, so the real timer behind `wait` still fires. A minute ahead exceeds the
  // 3 seconds for which a folder must be unchanged, so the next search caches these folders.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await files.find(folder);
  // Some file systems give changes within 10 ms the same timestamp, so the finder couldn't notice the second change.
  await wait(20);
  await add('.env');
  await rename(inside, join(folder, 'moved'));
  expect(await files.find(folder)).toHaveLength(expected.length);
  // `server` was cached with `config` in it. The rename changes its `ctime`, so it is read again
  // and is now empty.
  expect(await files.find(join(folder, 'server'))).toEqual([]);
});

import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { GitHubConnectionStore } from './connection-store';

const ACCOUNT = 'http://cloud:ada';
let folder: string;
let isLocked = false;
let store: GitHubConnectionStore;

beforeEach(async () => {
  isLocked = false;
  folder = await mkdtemp(join(tmpdir(), 'connection-'));
  // Reversing text twice restores it, so one function can both seal and open: "ghp_a" becomes
  // "a_phg" and back.
  const mirror = async (text: string) => {
    if (isLocked) throw new Error('locked');
    return [...text].reverse().join('');
  };
  store = new GitHubConnectionStore(folder, { seal: mirror, open: mirror });
});
afterEach(() => rm(folder, { recursive: true }));

async function put(path: string, text: string) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

it('a GitHub connection that an earlier version has saved is moved to a new file and encrypted', async () => {
  const earlier = store.legacyFilename(ACCOUNT);
  const file = store.filename(ACCOUNT);
  const record = { selected: 'pat', sourceProvider: 'elsewhere', personalAccessToken: 'ghp_a' };
  await put(earlier, JSON.stringify({ version: 2, ...record }));
  isLocked = true;
  // Sealing fails before anything is written or removed, and readNow ignores that failure, so the
  // old file stays and its record is still returned.
  expect(await store.read(ACCOUNT)).toMatchObject({ selected: 'pat' });
  expect(existsSync(earlier) && !existsSync(file)).toBe(true);
  isLocked = false;
  // The read that moves the record returns what it parsed from the old file, so the token is still
  // plain. The unknown sourceProvider is dropped.
  expect(await store.read(ACCOUNT)).toEqual({ selected: 'pat', personalAccessToken: 'ghp_a' });
  expect(existsSync(earlier)).toBe(false);
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({
    version: 2,
    selected: 'pat',
    personalAccessToken: 'sealed:a_phg',
  });
  expect(await store.open((await store.read(ACCOUNT)).personalAccessToken ?? '')).toBe('ghp_a');
});

it('a new token can’t be saved while the key store is locked, and the old one is kept', async () => {
  await store.update(ACCOUNT, (record) => ({ ...record, personalAccessToken: 'ghp_a' }));
  const before = await readFile(store.filename(ACCOUNT), 'utf8');
  isLocked = true;
  const other = { selected: 'pat' as const, personalAccessToken: 'ghp_b' };
  // beginsAnew only helps when reading finds a damaged file. Here reading works and sealing fails,
  // before the file is replaced.
  await expect(store.update(ACCOUNT, () => other, { beginsAnew: true })).rejects.toThrow('locked');
  expect(await readFile(store.filename(ACCOUNT), 'utf8')).toBe(before);
  // The stored token already has the "sealed:" prefix and is kept as it is, so this update needs
  // no key store.
  await store.update(ACCOUNT, (record) => ({ ...record, managedConnection: true }));
  isLocked = false;
  expect(await store.read(ACCOUNT)).toMatchObject({ personalAccessToken: 'sealed:a_phg' });
});

it.each([
  ['invalid JSON', '{'],
  ['a newer version', '{"version":3}'],
  ['an invalid token', '{"version":2,"personalAccessToken":5}'],
])(
  'reading a saved GitHub connection from a file with %s fails without changing the file',
  async (_, text) => {
    await put(store.filename(ACCOUNT), text);
    await expect(store.read(ACCOUNT)).rejects.toThrow(
      'Could not read the saved GitHub connection.',
    );
    expect(await readFile(store.filename(ACCOUNT), 'utf8')).toBe(text);
  },
);

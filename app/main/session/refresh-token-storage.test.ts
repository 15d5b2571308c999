/*
 * Runs the token storage and the profile storage on real files in a temporary folder, with a fake
 * shell in place of the operating system's key store. The tests store values, plant or damage
 * files directly, and then read the values back or list the `secrets` folder. Within a test the
 * steps build on each other, because the files left by one step are the input of the next.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../shell/fake';
import { desktopProfileStorage } from './desktop-profile-storage';
import { createRefreshTokenStorage } from './refresh-token-storage';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'token-'));
  // Storing and deleting tokens writes log lines, which would clutter the test output.
  // `restoreAllMocks` brings the console back after the test.
  for (const level of ['info', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * Also returns `secrets`, so that a test can switch the key store off and on while the storage is
 * in use.
 */
function open() {
  const { secrets } = createFakeDesktopShell();
  return { secrets, ...createRefreshTokenStorage(folder, secrets) };
}
const tokenFile = () => join(folder, 'secrets', 'auth-refresh.txt');
const secretFiles = () => readdirSync(join(folder, 'secrets'));

it('the refresh token is stored encrypted and private, and can be deleted completely', async () => {
  const { readStoredRefreshToken, writeStoredRefreshToken } = open();
  expect(await readStoredRefreshToken()).toBeNull();
  await writeStoredRefreshToken('first-token');
  await writeStoredRefreshToken('second-token');
  expect(await readStoredRefreshToken()).toBe('second-token');
  expect(readFileSync(tokenFile(), 'utf8')).not.toContain('second-token');
  expect(statSync(tokenFile()).mode & 0o777).toBe(0o600);
  // Replacing the first token must not leave a backup or temporary file behind, because such a
  // file would contain a token too.
  expect(secretFiles()).toEqual(['auth-refresh.txt']);
  await writeStoredRefreshToken(null);
  expect(secretFiles()).toEqual([]);
});

it('temporary files of an interrupted write are deleted when a refresh token is stored or deleted', async () => {
  const { writeStoredRefreshToken } = open();
  // The name is that of the token file plus a `.tmp-` ending, so the cleanup has to find it by its
  // beginning. It is planted again before the deletion, since the second write has already removed
  // it.
  const leftover = () => writeFileSync(`${tokenFile()}.tmp-999999999-1-ab`, 'sealed:cut');
  await writeStoredRefreshToken('first-token');
  leftover();
  await writeStoredRefreshToken('second-token');
  expect(secretFiles()).toEqual(['auth-refresh.txt']);
  leftover();
  await writeStoredRefreshToken(null);
  expect(secretFiles()).toEqual([]);
});

it('the old refresh token is kept if a new one cannot be encrypted or verified', async () => {
  const { secrets, readStoredRefreshToken, writeStoredRefreshToken } = open();
  await writeStoredRefreshToken('old');
  // With the key gone, encrypting fails before the file is touched. Reading passes the error on
  // because its code is `key_store_away`; other decryption errors give null.
  secrets.available = false;
  await expect(writeStoredRefreshToken('new')).rejects.toThrow(
    'The operating system’s key store is not available.',
  );
  // Checks that a locked key store causes an error. If no token were returned instead, the user would have to sign in
  // again.
  await expect(readStoredRefreshToken()).rejects.toThrow(
    'The operating system’s key store is not available.',
  );
  // Now the write gets past the encryption, but the written content does not decode to the given
  // token. The old file must therefore be restored, with no backup left beside it.
  secrets.available = true;
  await expect(writeStoredRefreshToken('')).rejects.toThrow('readback verification failed');
  expect(await readStoredRefreshToken()).toBe('old');
  expect(secretFiles()).toEqual(['auth-refresh.txt']);
});

it('no refresh token is returned if the key that encrypted it is gone', async () => {
  const { readStoredRefreshToken, writeStoredRefreshToken } = open();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await writeStoredRefreshToken('old');
  // The content has the mark of an encrypted token, but the key store cannot decrypt it. Reading
  // returns null instead of throwing, and the next write must still be able to replace the file.
  writeFileSync(tokenFile(), `sealed:${Buffer.from('by another key').toString('base64')}`);
  expect(await readStoredRefreshToken()).toBeNull();
  await writeStoredRefreshToken('new');
  expect(await readStoredRefreshToken()).toBe('new');
});

it('unencrypted refresh tokens of earlier versions are read and then encrypted', async () => {
  const { secrets, readStoredRefreshToken } = open();
  const earlier = join(folder, 'auth-refresh-plain.txt');
  writeFileSync(earlier, 'plain-token');
  // Without a key the token is still returned, but the attempt to encrypt it fails silently. The
  // earlier file must stay, as it is the sole copy.
  secrets.available = false;
  expect(await readStoredRefreshToken()).toBe('plain-token');
  expect(existsSync(earlier)).toBe(true);
  secrets.available = true;
  expect(await readStoredRefreshToken()).toBe('plain-token');
  expect(existsSync(earlier)).toBe(false);
  // The earlier file is gone by now, so this read proves that the encrypted copy works.
  expect(await readStoredRefreshToken()).toBe('plain-token');

  // Content without the mark counts as an unencrypted token even in the current file, and is
  // returned as it is.
  writeFileSync(tokenFile(), 'another-plain-token');
  expect(await readStoredRefreshToken()).toBe('another-plain-token');
  writeFileSync(tokenFile(), '');
  expect(await readStoredRefreshToken()).toBeNull();
});

it('user profiles are stored separately for each cloud service URL', () => {
  const storage = desktopProfileStorage(folder, 'https://api.example/');
  const profile = { user: { id: 'u1', primary_email: '', extra: 1 }, tokenIdentity: '["","u1"]' };
  storage.writeProfile(null);
  storage.writeProfile(profile);
  // The URL differs from the one used for writing by the final slash, which must not lead to
  // another profile.
  expect(desktopProfileStorage(folder, 'https://api.example').readProfile()).toEqual(profile);
  expect(desktopProfileStorage(folder, 'https://other.example').readProfile()).toBeNull();
  for (const broken of [
    '{',
    '{"user":{"id":"u1"},"tokenIdentity":"x"}',
    '{"user":{"id":"u1","primary_email":""}}',
  ]) {
    mkdirSync(join(folder, 'secrets'), { recursive: true });
    // Takes the name from the folder, so the test does not depend on how it is formed from the
    // URL. Reading for the other URL must not have created a second file.
    const [name = ''] = secretFiles();
    writeFileSync(join(folder, 'secrets', name), broken);
    expect(storage.readProfile()).toBeNull();
  }
  storage.writeProfile(null);
  expect(secretFiles()).toEqual([]);
});

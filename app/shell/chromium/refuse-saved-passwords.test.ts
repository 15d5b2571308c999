/*
 * Runs `refuseSavedPasswords` twice on one temporary profile, first without preferences and then
 * with replaced ones, and checks the files that it leaves.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { refuseSavedPasswords } from './refuse-saved-passwords';

it('turns saved passwords off in a new profile and in a used one, and forgets those that it has', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'passwords-'));
  onTestFinished(() => rm(profile, { recursive: true }));
  const folder = join(profile, 'Default');
  const preferences = async () =>
    JSON.parse(await readFile(join(folder, 'Preferences'), 'utf8')) as unknown;

  await refuseSavedPasswords(profile);
  expect(await preferences()).toEqual({ credentials_enable_service: false });

  // This drops the setting again. If it were still false, the second call would return early and
  // keep `Login Data`.
  await writeFile(join(folder, 'Preferences'), '{"partition":{"zoom":2}}');
  await writeFile(join(folder, 'Login Data'), 'a key');
  await refuseSavedPasswords(profile);
  expect(await preferences()).toEqual({
    partition: { zoom: 2 },
    credentials_enable_service: false,
  });
  // The atomic write must leave no temporary file behind either.
  expect(await readdir(folder)).toEqual(['Preferences']);
});

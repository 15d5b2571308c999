/*
 * Applies the preferences to a temporary browser profile twice: first without a preferences file,
 * then with one that has to be corrected.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { applyRequiredBrowserPreferences } from './browser-preferences';

it('applyRequiredBrowserPreferences turns off password saving and download notifications, and deletes saved passwords and zoom levels', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'passwords-'));
  onTestFinished(() => rm(profile, { recursive: true }));
  const folder = join(profile, 'Default');
  const preferences = async () =>
    JSON.parse(await readFile(join(folder, 'Preferences'), 'utf8')) as unknown;

  await applyRequiredBrowserPreferences(profile);
  // `partition` stays as an empty object, because the zoom entry is set to `undefined` and JSON
  // leaves it out.
  const settled = {
    credentials_enable_service: false,
    download_bubble: { partial_view_enabled: false },
    extensions: { theme: { system_theme: 1 } },
    partition: {},
  };
  expect(await preferences()).toEqual(settled);

  // This file doesn't turn password saving off, so the saved passwords must be deleted as well.
  // The unrelated entry `a` must survive.
  await writeFile(
    join(folder, 'Preferences'),
    '{"partition":{"a":1,"per_host_zoom_levels":{"x":{}}}}',
  );
  await writeFile(join(folder, 'Login Data'), 'a key');
  await applyRequiredBrowserPreferences(profile);
  expect(await preferences()).toEqual({ ...settled, partition: { a: 1 } });
  // Also shows that writing the preferences leaves no temporary file behind.
  expect(await readdir(folder)).toEqual(['Preferences']);
});

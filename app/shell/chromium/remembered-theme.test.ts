import { copyFile, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createTheme } from '../system/theme';
import { saveAndRestoreTheme } from './remembered-theme';

// Prevents the desktop of the computer that runs this test from reporting its own theme.
vi.mock('../system/startup-progress', () => ({ waitForFirstPage: () => new Promise(() => {}) }));

it('the application starts with the theme that the user chose, or that the desktop reported, in the last run', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'theme-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const file = join(folder, 'theme');
  const start = async (remembered = file) => {
    const theme = createTheme();
    await saveAndRestoreTheme(theme, () => remembered)();
    return theme;
  };
  const nextIs = (source: string, isDark: boolean) =>
    vi.waitFor(async () => {
      // Starts the next run with a copy of the file, because it may write to it.
      await copyFile(file, `${file}-next`);
      const { source: next, prefersDark } = await start(`${file}-next`);
      expect([next, prefersDark()]).toEqual([source, isDark]);
    });

  const first = await start();
  expect(first.source).toBe('light');
  first.updateSystemDark(true);
  first.source = 'system';
  // A desktop that doesn't report changes may have become light since the last run, so it isn't restored as dark.
  await nextIs('system', false);
  first.follow(false);
  first.updateSystemDark(true);
  await nextIs('system', true);

  const second = await start();
  await nextIs('system', false);
  second.follow(true);
  await nextIs('system', true);
  second.updateSystemDark(false);
  await nextIs('system', false);
  second.source = 'dark';
  await nextIs('dark', true);
});

/*
 * Saves a theme to a temporary file and restores it into fresh theme objects, each standing for
 * one start of the application.
 */
import { copyFile, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createThemeThatFollowsSystem } from '../system/theme';
import { saveAndRestoreTheme } from './remembered-theme';

// This promise never settles, so nothing that awaits the first window goes on during the test.
vi.mock('../system/startup-progress', () => ({
  waitUntilFirstWindowLoaded: () => new Promise(() => {}),
}));

it("the application starts with the last run's theme, whether the user chose it or the desktop reported it", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'theme-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const file = join(folder, 'theme');
  const start = async (remembered = file) => {
    const theme = createThemeThatFollowsSystem();
    await saveAndRestoreTheme(theme, () => remembered)();
    return theme;
  };
  const nextIs = (source: string, isDark: boolean) =>
    vi.waitFor(async () => {
      // Reads a copy, because restoring `system-dark` makes the new theme write `system` to its
      // own file. Copying fails until the first save is done, and `waitFor` then tries again.
      await copyFile(file, `${file}-next`);
      const { source: next, prefersDark } = await start(`${file}-next`);
      expect([next, prefersDark()]).toEqual([source, isDark]);
    });

  const first = await start();
  expect(first.source).toBe('light');
  first.updateSystemDark(true);
  first.source = 'system';
  await nextIs('system', false);
  first.follow(false);
  first.updateSystemDark(true);
  await nextIs('system', true);

  const second = await start();
  // Restored darkness doesn't count as reported by the desktop, so the file goes from
  // `system-dark` back to `system`.
  await nextIs('system', false);
  second.follow(true);
  await nextIs('system', true);
  second.updateSystemDark(false);
  await nextIs('system', false);
  second.source = 'dark';
  await nextIs('dark', true);
});

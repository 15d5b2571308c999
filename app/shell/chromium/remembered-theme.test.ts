import { copyFile, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolder } from '../../../base/node/remove-folder-fixture';
import { createTheme } from '../system/theme';
import { rememberTheme } from './remembered-theme';

// This computer's own desktop would say at any moment how it looks.
vi.mock('../system/after-start', () => ({ afterStart: () => new Promise(() => {}) }));

it('begins as the last run ended: as chosen, or as the desktop looked', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'theme-'));
  onTestFinished(() => removeFolder(folder));
  const file = join(folder, 'theme');
  const start = async (remembered = file) => {
    const theme = createTheme();
    await rememberTheme(theme, () => remembered)();
    return theme;
  };
  const nextIs = (source: string, isDark: boolean) =>
    vi.waitFor(async () => {
      // It writes, too, and must not do so in between.
      await copyFile(file, `${file}-next`);
      const { source: next, prefersDark } = await start(`${file}-next`);
      expect([next, prefersDark()]).toEqual([source, isDark]);
    });

  const first = await start();
  expect(first.source).toBe('light');
  first.learn(true);
  first.source = 'system';
  // Nobody would tell the next run when the desktop is light again.
  await nextIs('system', false);
  first.follow(false);
  first.learn(true);
  await nextIs('system', true);

  const second = await start();
  await nextIs('system', false);
  second.follow(true);
  await nextIs('system', true);
  second.learn(false);
  await nextIs('system', false);
  second.source = 'dark';
  await nextIs('dark', true);
});

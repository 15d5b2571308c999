import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTheme } from '../system/theme';
import { rememberTheme } from './remembered-theme';

it('begins as the last run ended: as chosen, or as the desktop looked', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'theme-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const start = async () => {
    const theme = createTheme();
    await rememberTheme(theme, () => join(folder, 'theme'))();
    return theme;
  };
  const nextIs = (source: string, isDark: boolean) =>
    vi.waitFor(async () => {
      const { source: next, prefersDark } = await start();
      expect([next, prefersDark()]).toEqual([source, isDark]);
    });

  const first = await start();
  expect(first.source).toBe('light');
  first.learn(true);
  first.source = 'system';
  // Nobody would tell the next run when the desktop is light again.
  await nextIs('system', false);
  first.isToldOfChanges = true;
  first.learn(false);
  first.learn(true);
  await nextIs('system', true);
  first.learn(false);
  await nextIs('system', false);
  first.source = 'dark';
  await nextIs('dark', true);
});

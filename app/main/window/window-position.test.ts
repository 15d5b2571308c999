/*
 * Follows a fake window with a store that writes to a temporary folder, and reads the result back
 * through a second store. The second store is needed because the first would answer from memory,
 * without showing what is on disk.
 */
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createFakeDesktopShell } from '../../shell/fake';
import { createWindowPositionStore } from './window-position';

it('the stored position of a maximized window includes its previous size', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'window-place-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const file = () => join(folder, 'place.json');
  const window = createFakeDesktopShell().windows.create({
    title: 'Shop',
    width: 1200,
    height: 800,
  });
  const place = createWindowPositionStore(file);
  place.follow(window);
  // Records 1200 × 800 before the window is maximized.
  window.show();
  // Must come before `setBounds`, whose event then finds a maximized window and keeps the earlier
  // size instead of 1920 × 1080.
  window.isMaximized = () => true;
  window.setBounds({ x: 0, y: 0, width: 1920, height: 1080 });
  // Writes at once instead of waiting for the delay.
  await place.saved();
  const before = { x: 0, y: 0, width: 1200, height: 800 };
  expect(createWindowPositionStore(file).last()).toEqual({ ...before, isMaximized: true });

  window.isMaximized = () => false;
  window.setBounds({ ...before, x: 50 });
  await place.saved();
  expect(createWindowPositionStore(file).last()).toEqual({ ...before, x: 50 });
});

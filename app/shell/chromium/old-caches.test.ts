/*
 * Runs the deletion of old caches on a temporary folder tree and checks that the window's cache
 * disappears while a guest's cookies survive, wherever the caches are.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { markFirstWindowLoaded } from '../system/startup-progress';
import { removeOldCaches } from './old-caches';

it.each([
  ['in a separate folder', 'cache'],
  ['in the same folder as the cookies', 'config'],
])(
  'removeOldCaches deletes the browser’s caches, but not the cookies, if the caches are %s',
  async (_place, caches) => {
    const home = await mkdtemp(join(tmpdir(), 'caches-'));
    onTestFinished(() => removeFolderWithRetries(home));
    vi.stubEnv('XDG_CONFIG_HOME', join(home, 'config'));
    // With `config`, caches and profiles share one tree. The cookies lie under `shop/guests`
    // there, so deleting that whole folder, as is done for separate caches, would take them along.
    vi.stubEnv('XDG_CACHE_HOME', join(home, caches));
    onTestFinished(() => void vi.unstubAllEnvs());
    const cookies = join(home, 'config/shop/guests/one/Default/Cookies');
    const old = join(home, caches, 'shop/window/Default/Cache');
    for (const folder of [cookies, old]) await mkdir(folder, { recursive: true });
    // The deletion waits for this mark.
    markFirstWindowLoaded();
    await removeOldCaches(join(home, 'config/shop/window'));
    expect([cookies, old].map(existsSync)).toEqual([true, false]);
  },
);

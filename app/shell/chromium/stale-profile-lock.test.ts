/*
 * Runs `removeStaleProfileLock` on temporary profiles that hold real symbolic links. The cases
 * vary the two things that decide the outcome: the computer that the lock names, and signs of life
 * from a browser, either a socket that accepts connections or a locked history database. One
 * listening socket and one parent folder serve the whole run. Windows is skipped.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { createServer } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'libsql';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeStaleProfileLock } from './stale-profile-lock';

let folder: string;
let runningSocket: string;
const runningBrowser = createServer((socket) => socket.destroy());

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'profile-lock-'));
  runningSocket = join(folder, 'living');
  await once(runningBrowser.listen(runningSocket), 'listening');
});

afterAll(async () => {
  runningBrowser.close();
  await rm(folder, { recursive: true });
});

// The lock's target is cut at its last hyphen, so `former-name-12` names the computer
// `former-name`. In the third case the names match, and the function returns before it looks at
// the socket.
it.runIf(process.platform !== 'win32').each([
  { holder: 'former-name-12', isLiving: false, isRemoved: true },
  { holder: 'former-name-12', isLiving: true, isRemoved: false },
  { holder: `${hostname()}-12`, isLiving: false, isRemoved: false },
])('removes only unused locks that name another computer: %o', async (lock) => {
  const profile = await mkdtemp(join(folder, 'profile-'));
  await symlink(lock.holder, join(profile, 'SingletonLock'));
  await symlink(lock.isLiving ? runningSocket : '/gone/socket', join(profile, 'SingletonSocket'));
  await symlink('123', join(profile, 'SingletonCookie'));
  await removeStaleProfileLock(profile);
  // Either all three links are gone or none is, because they are removed together.
  expect(await readdir(profile)).toHaveLength(lock.isRemoved ? 0 : 3);
});

it.runIf(process.platform !== 'win32')(
  'removeStaleProfileLock doesn’t delete the profile lock of a browser that is still running in another container',
  async () => {
    const profile = await mkdtemp(join(folder, 'profile-'));
    // Without a `SingletonSocket` link, only the history database can show that the profile is in
    // use.
    await symlink('other-container-12', join(profile, 'SingletonLock'));
    await mkdir(join(profile, 'Default'));
    const history = new Database(join(profile, 'Default', 'History'));
    // The open transaction holds SQLite's write lock, so `BEGIN EXCLUSIVE` on a second connection
    // fails with `SQLITE_BUSY`.
    history.exec('CREATE TABLE urls (id); BEGIN IMMEDIATE');
    await removeStaleProfileLock(profile);
    expect(await readdir(profile)).toContain('SingletonLock');
    history.close();
    await removeStaleProfileLock(profile);
    expect(await readdir(profile)).not.toContain('SingletonLock');
  },
);

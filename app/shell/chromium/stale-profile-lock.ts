import { access, readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { isSocketListening } from '../system/socket-lock';

const readLinkTarget = (link: string) => readlink(link).catch(() => null);

/**
 * Returns whether a browser is using the profile, by checking whether the database of its history is locked. This also
 * detects browsers in other containers, whose sockets can't be reached.
 */
async function isProfileInUse(profileFolder: string): Promise<boolean> {
  const history = join(profileFolder, 'Default', 'History');
  try {
    await access(history);
    const { default: Database } = await import('libsql');
    const database = new Database(history);
    try {
      database.exec('BEGIN EXCLUSIVE; ROLLBACK');
    } finally {
      database.close();
    }
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'SQLITE_BUSY';
  }
}

/**
 * Removes the browser's lock from a profile if the lock names another computer, and no browser is using the profile.
 * With such a lock, the browser would refuse to open the profile. The lock remains after a crash if this computer has
 * been renamed, or if the application now runs in a new container.
 *
 * Call this before a browser starts with the profile, and only in the process that holds the lock of the user data
 * folder.
 */
export async function removeStaleProfileLock(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock');
  const socket = join(profileFolder, 'SingletonSocket');
  // For example, "my-computer-1234", where 1234 is the process ID of the browser.
  const holder = await readLinkTarget(lock);
  if (!holder) return;
  const holderComputer = holder.slice(0, holder.lastIndexOf('-'));
  if (holderComputer === hostname()) return;

  const address = await readLinkTarget(socket);
  const isBrowserListening = address ? await isSocketListening(address) : false;
  if (isBrowserListening || (await isProfileInUse(profileFolder))) return;
  // Keeps the lock if another browser has replaced it in the meantime.
  if ((await readLinkTarget(lock)) !== holder) return;
  await Promise.all(
    [lock, socket, join(profileFolder, 'SingletonCookie')].map((link) => rm(link, { force: true })),
  );
}

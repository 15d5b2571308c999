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
 * Removes a stale browser lock, which would prevent the browser from opening the profile. A lock is stale if it names
 * another computer and no browser uses the profile, for example after a crash and a change of the host name.
 *
 * Call this before a browser starts with the profile, and only in the process that holds the lock of the user data
 * folder.
 */
export async function removeStaleProfileLock(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock');
  const socket = join(profileFolder, 'SingletonSocket');
  // The lock is a link whose target names the computer and the browser's process ID, for example "my-computer-1234".
  const holder = await readLinkTarget(lock);
  if (!holder) return;
  const holderComputer = holder.slice(0, holder.lastIndexOf('-'));
  if (holderComputer === hostname()) return;

  const address = await readLinkTarget(socket);
  const isBrowserListening = address ? await isSocketListening(address) : false;
  if (isBrowserListening || (await isProfileInUse(profileFolder))) return;
  // Doesn't remove the lock if another browser has taken it over in the meantime.
  if ((await readLinkTarget(lock)) !== holder) return;
  await Promise.all(
    [lock, socket, join(profileFolder, 'SingletonCookie')].map((link) => rm(link, { force: true })),
  );
}

import { access, readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { isAnswering } from '../system/claimed-socket';

const targetOf = (link: string) => readlink(link).catch(() => null);

/**
 * Whether a browser has the profile open, also one in another container, whose socket is out of
 * reach: it keeps its history locked while it runs.
 */
async function isOpen(profileFolder: string): Promise<boolean> {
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
 * A browser marks its profile with the computer's name, and refuses a profile with another name for
 * ever. After an unclean end that is often this very computer, renamed, or a container that was made
 * anew around kept data. Called by the one process that works on the user-data folder, before it
 * starts a browser there; one of an earlier run may not have ended yet.
 */
export async function removeStaleProfileLock(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock');
  const socket = join(profileFolder, 'SingletonSocket');
  const holder = await targetOf(lock);
  if (!holder || holder.slice(0, holder.lastIndexOf('-')) === hostname()) return;
  const address = await targetOf(socket);
  if ((address && (await isAnswering(address))) || (await isOpen(profileFolder))) return;
  // Another start may have come first, and its browser has made the lock its own.
  if ((await targetOf(lock)) !== holder) return;
  await Promise.all(
    [lock, socket, join(profileFolder, 'SingletonCookie')].map((link) => rm(link, { force: true })),
  );
}

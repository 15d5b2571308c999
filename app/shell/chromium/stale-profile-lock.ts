import { readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { isAnswering } from '../system/claimed-socket';

const targetOf = (link: string) => readlink(link).catch(() => null);

/**
 * A browser marks its profile with the computer's name, and refuses a profile with another name for
 * ever. After an unclean end that is often this very computer, renamed, or a container that was made
 * anew around kept data. The user-data folder is ours alone, so no other computer's browser works
 * there; one of an earlier run that has not ended yet still answers.
 */
export async function removeStaleProfileLock(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock');
  const socket = join(profileFolder, 'SingletonSocket');
  const holder = await targetOf(lock);
  if (!holder || holder.slice(0, holder.lastIndexOf('-')) === hostname()) return;
  const address = await targetOf(socket);
  if (address && (await isAnswering(address))) return;
  // Another start may have come first, and its browser has made the lock its own.
  if ((await targetOf(lock)) !== holder) return;
  await Promise.all(
    [lock, socket, join(profileFolder, 'SingletonCookie')].map((link) => rm(link, { force: true })),
  );
}

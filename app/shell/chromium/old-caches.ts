import { dirname, isAbsolute, join, relative } from 'node:path';
import { isSameFolder } from '../../../base/node/canonical-path';
import { deleteFileOrFolder } from '../../../base/node/remove-tree';
import { waitUntilFirstWindowLoaded } from '../system/startup-progress';
import { getApplicationDataFolder, getSystemCacheFolder } from './application';

/** Returns the folders in which earlier versions of the application stored the caches of its browsers. */
function getOldCacheFolders(profileFolder: string): string[] {
  const cachesInProfile = ['Cache', 'Code Cache'].map((name) =>
    join(profileFolder, 'Default', name),
  );
  const userData = relative(getApplicationDataFolder(), dirname(profileFolder));
  if (!userData || userData.startsWith('..') || isAbsolute(userData)) return cachesInProfile;
  const systemCaches = join(getSystemCacheFolder(), userData);
  // The system's cache folder may also contain the browser profiles. In this case, returns only the caches inside this
  // profile. Otherwise, the caller would delete whole profiles.
  if (isSameFolder(systemCaches, dirname(profileFolder))) return cachesInProfile;
  return [...cachesInProfile, join(systemCaches, 'window'), join(systemCaches, 'guests')];
}

/** Deletes the caches that earlier versions have left behind, because they may contain prompts and answers. */
export async function removeOldCaches(profileFolder: string): Promise<void> {
  await waitUntilFirstWindowLoaded();
  for (const folder of getOldCacheFolders(profileFolder)) {
    await deleteFileOrFolder(folder).catch((error) =>
      console.warn("[shell] The browser's old cache could not be removed:", error),
    );
  }
}

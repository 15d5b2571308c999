import { dirname, isAbsolute, join, relative } from 'node:path';
import { isSameFolder } from '../../../base/node/canonical-path';
import { removeTree } from '../../../base/node/remove-tree';
import { afterStart } from '../system/after-start';
import { applicationDataFolder, systemCacheFolder } from './application';

/** Where browsers kept them before they were told another place; also those of guests that are gone. */
function oldCachesOf(profileFolder: string): string[] {
  const inProfile = ['Cache', 'Code Cache'].map((name) => join(profileFolder, 'Default', name));
  const userData = relative(applicationDataFolder(), dirname(profileFolder));
  if (!userData || userData.startsWith('..') || isAbsolute(userData)) return inProfile;
  const apart = join(systemCacheFolder(), userData);
  // Where the system has one folder for both, the profiles themselves lie there.
  if (isSameFolder(apart, dirname(profileFolder))) return inProfile;
  return [...inProfile, join(apart, 'window'), join(apart, 'guests')];
}

/** They may still hold prompts and answers, from when the browser kept those. */
export async function removeOldCaches(profileFolder: string): Promise<void> {
  await afterStart();
  for (const folder of oldCachesOf(profileFolder)) {
    await removeTree(folder).catch((error) =>
      console.warn("[shell] The browser's old cache could not be removed:", error),
    );
  }
}

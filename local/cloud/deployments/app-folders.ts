import { mkdir, readlink, rename, symlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { readFileStatus } from '../../../base/node/file-status';

/** The folders for everything that belongs to published apps. Files are moved between them, so they are on one disk. */
export interface AppFolders {
  /** Contains a subfolder for each published version of an app. */
  versions: string;
  /** Contains the files that apps have stored in their code folders. */
  savedFiles: string;
  /** Contains a subfolder for each project, with the data of its app. */
  appData: string;
}

const NAMES = ['deployments', 'saved-files', 'app-data'];
const PRIVATE_FOLDER = { recursive: true, mode: 0o700 };
/** Only has an effect on Windows, where other links require a special permission. */
const LINK_TYPE = 'junction';

const readLink = (path: string): Promise<string | null> => readlink(path).catch(() => null);

/**
 * Returns the folder `vostrel-apps` that belongs to this data folder, as recorded by a link. If there is none, creates
 * it. If the user already has something with this name, such as the apps of a deleted data folder, adds a number.
 */
async function openVisibleFolder(dataFolder: string, homeFolder: string): Promise<string> {
  const link = join(dataFolder, 'apps');
  const recordedFolder = await readLink(link);
  if (recordedFolder) return recordedFolder;
  for (let number = 1; ; number += 1) {
    const folder = join(homeFolder, number === 1 ? 'vostrel-apps' : `vostrel-apps-${number}`);
    await mkdir(link, PRIVATE_FOLDER);
    try {
      // Moves an empty folder instead of creating one, because this fails if the home folder is on another disk.
      await rename(link, folder);
    } catch (error) {
      if (await readFileStatus(folder)) continue;
      throw error;
    }
    await symlink(folder, link, LINK_TYPE);
    return folder;
  }
}

/**
 * Moves the apps from the data folder to the home folder. Leaves links in the old places, because built apps contain
 * absolute paths. If the move is interrupted, the next call continues it.
 */
async function moveToHomeFolder(dataFolder: string, homeFolder: string): Promise<void> {
  const visibleFolder = await openVisibleFolder(dataFolder, homeFolder);
  for (const name of NAMES) {
    const formerFolder = join(dataFolder, name);
    const folder = join(visibleFolder, name);
    const status = await readFileStatus(formerFolder);
    if (status?.isSymbolicLink()) continue;
    if (status) await rename(formerFolder, folder);
    else await mkdir(folder, PRIVATE_FOLDER);
    try {
      await symlink(folder, formerFolder, LINK_TYPE);
    } catch (error) {
      await rename(folder, formerFolder);
      throw error;
    }
  }
}

/**
 * Finds the folders for published apps. If `homeFolder` is given, they are in its subfolder `vostrel-apps`, because the
 * data folder is usually inside a hidden folder, from which some servers, such as Express 5, refuse to send files. If
 * they can't be moved there, they stay in the data folder.
 */
export async function openAppFolders(dataFolder: string, homeFolder?: string): Promise<AppFolders> {
  if (homeFolder) {
    await moveToHomeFolder(dataFolder, homeFolder).catch((error) =>
      console.error('[deployments] the published apps stay in the data folder', error),
    );
  }
  const findFolder = async (name: string) =>
    resolve(dataFolder, (await readLink(join(dataFolder, name))) ?? name);
  const [versions, savedFiles, appData] = await Promise.all([
    findFolder('deployments'),
    findFolder('saved-files'),
    findFolder('app-data'),
  ]);
  return { versions, savedFiles, appData };
}

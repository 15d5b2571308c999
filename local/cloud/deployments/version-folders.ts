import { mkdir, readdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathExists } from '../../../base/node/path-exists';
import { readBuildRecord, recordBuiltFilesOfPublishedVersion } from './built-files';
import type { Deployment, DeploymentStore } from './deployment-store';
import { removeFoldersOfDeletedProjects, tryRemoveFolder } from './remove-folder';
import { findFilesWrittenByPublishedApp, getTopLevelNames } from './saved-files';

interface VersionFolderOptions {
  store: Pick<DeploymentStore, 'read'>;
  /** The path of the folder that contains a subfolder for each published version of an app. */
  versionsFolder: string;
  /**
   * The path of the folder for files that apps have stored in their code folders. These files are kept when a version
   * is deleted.
   */
  savedFilesFolder: string;
}

const DATE_LENGTH = '2000-01-01'.length;

/** Manages the folders of published versions. When a version is deleted, the files that its app has stored are kept. */
export function createFolderManagerForPublishedApps({
  store,
  versionsFolder,
  savedFilesFolder,
}: VersionFolderOptions) {
  const folderOf = (id: string) => join(versionsFolder, id);
  /** The name of the folder with an app's saved files begins with the date, so that users can find the newest one. */
  const getSavedFilesFolder = ({ id, project_id, created_at }: Deployment) =>
    join(savedFilesFolder, project_id, `${created_at.slice(0, DATE_LENGTH)}-${id}`);
  const idIn = (name: string) => name.slice(DATE_LENGTH + 1);

  /**
   * Each version of an app has its own folder. Moves the files that the app has stored there to a separate folder, so
   * that they aren't deleted with the version. If the move is interrupted, the next call continues it.
   */
  async function moveSavedFiles(run: Deployment): Promise<void> {
    for (const path of await findFilesWrittenByPublishedApp(folderOf(run.id))) {
      const savedPath = join(getSavedFilesFolder(run), path);
      await mkdir(dirname(savedPath), { recursive: true });
      await rename(join(folderOf(run.id), path), savedPath);
    }
  }

  async function deleteVersion(id: string): Promise<void> {
    const folder = folderOf(id);
    const run = store.read(id);
    if (run?.status !== 'live') return tryRemoveFolder(folder);
    await moveSavedFiles(run);
    // Renames the folder before deleting it. If the deletion is interrupted, the remaining files aren't mistaken for
    // files that the app has stored.
    const remainingFolder = `${folder}.rest`;
    await rename(folder, remainingFolder);
    await tryRemoveFolder(remainingFolder);
  }

  return {
    of: folderOf,

    /**
     * Deletes the folder of a version whose program has ended. Before that, moves the files that the app has stored
     * there to another folder. If this fails, keeps the version's folder.
     */
    async remove(id: string): Promise<void> {
      const isThere = () => pathExists(folderOf(id));
      if (!(await isThere())) return;
      await deleteVersion(id).catch(async (error) => {
        if (await isThere()) console.error('[deployments] a version could not be removed', error);
      });
    },

    /**
     * Creates the record of a version's built files if an older release of Vostrel didn't create it. Without this
     * record, the built files would be mistaken for files that the app has stored.
     */
    async ensureBuildRecord({ id, updated_at }: Deployment): Promise<void> {
      const folder = folderOf(id);
      if (await readBuildRecord(folder)) return;
      await recordBuiltFilesOfPublishedVersion(folder, Date.parse(updated_at)).catch((error) =>
        console.error('[deployments] the files of a version could not be noted', error),
      );
    },

    all: (): Promise<string[]> => readdir(versionsFolder).catch(() => []),

    /**
     * Returns the files and folders that an app has stored in its code folder. The next version begins without them.
     */
    savedBy: async (run: Deployment): Promise<string[]> =>
      getTopLevelNames(await findFilesWrittenByPublishedApp(folderOf(run.id))),

    /**
     * Returns the folders that contain the files saved by earlier versions of a project's app. The keys are the IDs of
     * the versions.
     */
    async savedBefore(projectId: string): Promise<Map<string, string>> {
      const places = await readdir(join(savedFilesFolder, projectId)).catch(() => []);
      return new Map(places.map((name) => [idIn(name), join(savedFilesFolder, projectId, name)]));
    },

    /** Deletes the stored files of deleted projects. */
    tidy: (isKnown: (projectId: string) => boolean) =>
      removeFoldersOfDeletedProjects(savedFilesFolder, isKnown),
  };
}

export type VersionFolderManager = ReturnType<typeof createFolderManagerForPublishedApps>;

import { mkdir, readdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathExists } from '../../../base/node/path-exists';
import { recordFilesOfOlderVersion, readBuildRecord } from './built-files';
import type { Deployment, DeploymentStore } from './deployment-store';
import { tryRemoveFolder, removeFoldersOfDeletedProjects } from './remove-folder';
import { findSavedFiles, getTopLevelNames } from './saved-files';

interface VersionFolderOptions {
  store: Pick<DeploymentStore, 'read'>;
  /** Holds a folder for each version. */
  versions: string;
  /** Holds for each project what the apps of its former versions have saved beside their code. */
  savedFiles: string;
}

const DATE_LENGTH = '2000-01-01'.length;

/** The folders in which versions run. What an app has saved there outlives its version. */
export function createVersionFolders({ store, versions, savedFiles }: VersionFolderOptions) {
  const folderOf = (id: string) => join(versions, id);
  /** Whoever looks for the newest sees it by its date. */
  const placeFor = ({ id, project_id, created_at }: Deployment) =>
    join(savedFiles, project_id, `${created_at.slice(0, DATE_LENGTH)}-${id}`);
  const idIn = (name: string) => name.slice(DATE_LENGTH + 1);

  /** What a kill has left undone the next call does. */
  async function putAside(run: Deployment): Promise<void> {
    for (const path of await findSavedFiles(folderOf(run.id))) {
      const place = join(placeFor(run), path);
      await mkdir(dirname(place), { recursive: true });
      await rename(join(folderOf(run.id), path), place);
    }
  }

  async function leave(id: string): Promise<void> {
    const folder = folderOf(id);
    const run = store.read(id);
    // Nobody has used a version that never went live.
    if (run?.status !== 'live') return tryRemoveFolder(folder);
    await putAside(run);
    // No run has this name: whatever a kill leaves of it isn't looked at again.
    const rest = `${folder}.rest`;
    await rename(folder, rest);
    await tryRemoveFolder(rest);
  }

  return {
    of: folderOf,

    /** Of a version whose program has ended. Where something can't be put aside, all of it stays. */
    async remove(id: string): Promise<void> {
      const isLeft = () => pathExists(folderOf(id));
      if (!(await isLeft())) return;
      await leave(id).catch(async (error) => {
        // A service that was just ending may have done it.
        if (await isLeft()) console.error('[deployments] a version could not be removed', error);
      });
    },

    /** Versions of former services lack the note by which is known what their apps save. */
    async completeNote({ id, updated_at }: Deployment): Promise<void> {
      const folder = folderOf(id);
      if (await readBuildRecord(folder)) return;
      await recordFilesOfOlderVersion(folder, Date.parse(updated_at)).catch((error) =>
        console.error('[deployments] the files of a version could not be noted', error),
      );
    },

    all: (): Promise<string[]> => readdir(versions).catch(() => []),

    /** What the next version will begin without. */
    savedBy: async (run: Deployment): Promise<string[]> =>
      getTopLevelNames(await findSavedFiles(folderOf(run.id))),

    /** Where the files are that former versions of a project have left, by the ids of these. */
    async savedBefore(projectId: string): Promise<Map<string, string>> {
      const places = await readdir(join(savedFiles, projectId)).catch(() => []);
      return new Map(places.map((name) => [idIn(name), join(savedFiles, projectId, name)]));
    },

    /** What apps have saved goes with their projects. */
    tidy: (isKnown: (projectId: string) => boolean) => removeFoldersOfDeletedProjects(savedFiles, isKnown),
  };
}

export type VersionFolders = ReturnType<typeof createVersionFolders>;

import { createHash } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { isProjectId } from '../../../base/common/vostrel-git-addresses';
import { pathExists } from '../../../base/node/path-exists';
import { ensurePrivateDirectory } from '../../../base/node/private-file';

/**
 * Returns whether an account ID can be used as a folder name. An ID that contains a path could lead to another
 * account's folder.
 */
const isSafeFolderName = (id: string) => !/^\.{0,2}$|[\\/\0]/.test(id);

export type AccountPaths = ReturnType<typeof createAccountFilePathGetters>;

/**
 * Creates functions that return where an account's files are stored. All copies of the application that a user
 * runs share these files.
 */
export function createAccountFilePathGetters(homeFolder: string) {
  const accounts = join(homeFolder, '.vostrel', 'accounts');

  const accountDir = async (accountId: string): Promise<string> => {
    const digest = createHash('sha256').update(accountId).digest('hex');
    const folder = join(accounts, digest.slice(0, 32));
    if (!isSafeFolderName(accountId) || (await pathExists(folder))) return folder;
    // Earlier versions named this folder after the plain account ID. If such a folder exists, renames it.
    const earlierFolder = join(accounts, accountId);
    if (!(await pathExists(earlierFolder))) return folder;
    try {
      await ensurePrivateDirectory(accounts);
      await rename(earlierFolder, folder);
    } catch {
      if (!(await pathExists(folder))) return earlierFolder;
    }
    return folder;
  };

  const createPathGetter =
    (...path: string[]) =>
    async (accountId: string) =>
      join(await accountDir(accountId), ...path);

  return {
    accountDir,
    providerCredentialPath: createPathGetter('credentials', 'providers.json'),
    machineDetectionPath: createPathGetter('machine', 'detection.json'),
    machineMetaPath: createPathGetter('machine', 'meta.json'),
    machineCachePath: createPathGetter('machine', 'cache.json'),
    checkpointRepositoryPath: async (accountId: string, projectId: string): Promise<string> => {
      if (!isProjectId(projectId)) throw new Error(`Not a project id: ${projectId}`);
      return join(await accountDir(accountId), 'checkpoints', `${projectId}.git`);
    },
  };
}

import { createHash } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { isProjectId } from '../../../base/common/forge-remote';
import { isThere } from '../../../base/node/is-there';
import { ensurePrivateDirectory } from '../../../base/node/private-file';

/** The id comes from a token: one that is more than a name would lead out of the folder. */
const isPlainName = (id: string) => !/^\.{0,2}$|[\\/\0]/.test(id);

export type AccountFolders = ReturnType<typeof createAccountFolders>;

/** What is kept on this computer for each account, whichever application of the user keeps it. */
export function createAccountFolders(homeFolder: string) {
  const accounts = join(homeFolder, '.vostrel', 'accounts');

  const accountDir = async (accountId: string): Promise<string> => {
    const digest = createHash('sha256').update(accountId).digest('hex');
    const folder = join(accounts, digest.slice(0, 32));
    if (!isPlainName(accountId) || (await isThere(folder))) return folder;
    // Earlier versions named it by the plain id.
    const earlier = join(accounts, accountId);
    if (!(await isThere(earlier))) return folder;
    try {
      await ensurePrivateDirectory(accounts);
      await rename(earlier, folder);
    } catch {
      // Another operation may have been faster.
      if (!(await isThere(folder))) return earlier;
    }
    return folder;
  };

  const inAccountDir =
    (...path: string[]) =>
    async (accountId: string) =>
      join(await accountDir(accountId), ...path);

  return {
    accountDir,
    providerCredentialPath: inAccountDir('credentials', 'providers.json'),
    machineDetectionPath: inAccountDir('machine', 'detection.json'),
    machineMetaPath: inAccountDir('machine', 'meta.json'),
    machineCachePath: inAccountDir('machine', 'cache.json'),
    checkpointRepositoryPath: async (accountId: string, projectId: string): Promise<string> => {
      if (!isProjectId(projectId)) throw new Error(`Not a project id: ${projectId}`);
      return join(await accountDir(accountId), 'checkpoints', `${projectId}.git`);
    },
  };
}

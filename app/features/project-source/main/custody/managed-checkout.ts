import { isVostrelGitRepositoryName } from 'vostrel-sidecar-runtime/repository/managed/actions';
import {
  findSettingValue,
  getBranchName,
  parseGitSettings,
  readCurrentBranch,
  returnOnGitError,
} from '../../../../../base/node/git';
import { managedGit, type PinnedRemote, pinnedRemoteIn } from './pinned-remote';

/** A checkout whose code is stored on Vostrel Git. */
export interface ManagedCheckout {
  root: string;
  /** The repository's name, such as "01/proj_0123456789ab". */
  repository: string;
  projectId: string;
  remote: PinnedRemote;
}

const SETTING_NAMES = '^(vostrel\\.(managed|repository|remote(url)?)|remote\\..*\\.url)$';

const readSettings = async (root: string) =>
  parseGitSettings(
    await managedGit(root, ['config', '--null', '--get-regexp', SETTING_NAMES]).catch(
      returnOnGitError(''),
    ),
  );

/**
 * Checks whether a checkout is marked as managed, but has no repository on Vostrel Git any more. This happens after its
 * project was removed, or if the folder was restored from a backup.
 */
export async function hasLostItsPlace(root: string): Promise<boolean> {
  const settings = await readSettings(root);
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  return isManaged && !findSettingValue(settings, 'vostrel.repository');
}

/** Returns null for a checkout that isn't stored on Vostrel Git. */
export async function readManagedCheckout(
  root: string,
  authorizedUrl?: string,
): Promise<ManagedCheckout | null> {
  const settings = await readSettings(root);
  const repository = findSettingValue(settings, 'vostrel.repository');
  // Without a repository, the checkout has to be connected again.
  if (findSettingValue(settings, 'vostrel.managed') !== 'true' || !repository) return null;
  if (!isVostrelGitRepositoryName(repository)) {
    throw new Error('The managed repository identity is invalid.');
  }
  const remote = pinnedRemoteIn(settings, repository, authorizedUrl);
  return { root, repository, projectId: repository.slice(3), remote };
}

/** Returns the checked-out branch. Throws if it isn't the expected one. */
export async function readExpectedBranch(root: string, expectedBranch?: string): Promise<string> {
  const ref =
    (await readCurrentBranch(root))?.ref ??
    (await managedGit(root, ['symbolic-ref', '--quiet', 'HEAD']));
  const branch = getBranchName(ref);
  if (!expectedBranch || branch === expectedBranch) return branch;
  throw new Error('The checked-out branch changed. Refresh Git state and try again.');
}

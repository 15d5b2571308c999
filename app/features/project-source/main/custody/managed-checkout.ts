import { isVostrelGitRepositoryName } from 'vostrel-sidecar-runtime/repository/managed/actions';
import {
  findSettingValue,
  type GitSetting,
  getBranchName,
  parseGitSettings,
  readCurrentBranch,
  returnOnGitError,
} from '../../../../../base/node/git';
import { findVostrelGitRemote, managedGit, type PinnedRemote } from './pinned-remote';

/** A checkout whose code is stored on Vostrel Git. */
export interface ManagedCheckout {
  root: string;
  /** The repository's name, such as "01/proj_0123456789ab". */
  repository: string;
  projectId: string;
  remote: PinnedRemote;
}

const SETTING_NAMES = '^(vostrel\\.(managed|repository|remote(url)?)|remote\\..*\\.url)$';

async function readSettings(root: string): Promise<GitSetting[]> {
  const read = managedGit(root, ['config', '--null', '--get-regexp', SETTING_NAMES]);
  return parseGitSettings(await read.catch(returnOnGitError('')));
}

/**
 * Checks whether a checkout is marked as managed, but has no repository on Vostrel Git any more. This happens after its
 * project was removed, or if the folder was restored from a backup.
 */
export async function isDisconnectedFromVostrelGit(checkout: string): Promise<boolean> {
  const settings = await readSettings(checkout);
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  return isManaged && !findSettingValue(settings, 'vostrel.repository');
}

/**
 * Reads from a checkout's settings which repository on Vostrel Git contains the checkout's code. Returns null if there
 * is none.
 */
export async function readVostrelGitCheckout(
  root: string,
  authorizedUrl?: string,
): Promise<ManagedCheckout | null> {
  const settings = await readSettings(root);
  const repository = findSettingValue(settings, 'vostrel.repository');
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  // A managed checkout without a repository name has lost its connection to Vostrel Git. The next backup connects it
  // again.
  if (!isManaged || !repository) return null;
  if (!isVostrelGitRepositoryName(repository)) {
    throw new Error('The managed repository identity is invalid.');
  }
  const remote = findVostrelGitRemote(settings, repository, authorizedUrl);
  // Repository names have the form "xx/<project ID>", so skip the first three characters.
  return { root, repository, projectId: repository.slice(3), remote };
}

/** Returns the checked-out branch. Throws if it isn't the expected one. */
export async function readBranchAndAssertExpected(
  root: string,
  expectedBranch?: string,
): Promise<string> {
  const currentBranch = await readCurrentBranch(root);
  const ref = currentBranch?.ref ?? (await managedGit(root, ['symbolic-ref', '--quiet', 'HEAD']));
  const branch = getBranchName(ref);
  if (expectedBranch && branch !== expectedBranch) {
    throw new Error('The checked-out branch changed. Refresh Git state and try again.');
  }
  return branch;
}

import { isVostrelGitRepositoryName } from 'vostrel-sidecar-runtime/repository/managed/actions';
import {
  branchNameOf,
  findSettingValue,
  parseGitSettings,
  readCurrentBranch,
  returnOnGitError,
} from '../../../../../base/node/git';
import { managedGit, type PinnedRemote, pinnedRemoteIn } from './pinned-remote';

/** A checkout whose code Vostrel keeps. */
export interface ManagedCheckout {
  root: string;
  /** Such as "01/proj_0123456789ab". */
  repository: string;
  projectId: string;
  remote: PinnedRemote;
}

const FACTS = '^(vostrel\\.(managed|repository|remote(url)?)|remote\\..*\\.url)$';

const readFacts = async (root: string) =>
  parseGitSettings(
    await managedGit(root, ['config', '--null', '--get-regexp', FACTS]).catch(returnOnGitError('')),
  );

/** Its project was removed, or it comes from a backup. */
export async function hasLostItsPlace(root: string): Promise<boolean> {
  const settings = await readFacts(root);
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  return isManaged && !findSettingValue(settings, 'vostrel.repository');
}

/** Null for a checkout that is kept elsewhere, or nowhere. */
export async function readManagedCheckout(
  root: string,
  authorizedUrl?: string,
): Promise<ManagedCheckout | null> {
  const settings = await readFacts(root);
  const repository = findSettingValue(settings, 'vostrel.repository');
  // Without one it is to be set up anew.
  if (findSettingValue(settings, 'vostrel.managed') !== 'true' || !repository) return null;
  if (!isVostrelGitRepositoryName(repository)) {
    throw new Error('The managed repository identity is invalid.');
  }
  const remote = pinnedRemoteIn(settings, repository, authorizedUrl);
  return { root, repository, projectId: repository.slice(3), remote };
}

/** The branch that is checked out, which has to be the one that the caller saw. */
export async function readExpectedBranch(root: string, expected?: string): Promise<string> {
  const ref =
    (await readCurrentBranch(root))?.ref ??
    (await managedGit(root, ['symbolic-ref', '--quiet', 'HEAD']));
  const branch = branchNameOf(ref);
  if (!expected || branch === expected) return branch;
  throw new Error('The checked-out branch changed. Refresh Git state and try again.');
}

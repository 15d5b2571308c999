import { isManagedRepository } from 'vostrel-sidecar-runtime/repository/managed/actions';
import { parseGitSettings, settingOf } from '../../../../../base/node/git';
import { managedGit, type PinnedRemote, resolveManagedGitRemote } from '../custody/pinned-remote';
import { branchNameOf } from '../workspace/git-context';

/** A checkout whose code Vostrel keeps. */
export interface ManagedCheckout {
  root: string;
  /** Such as "01/proj_0123456789ab". */
  repository: string;
  projectId: string;
  remote: PinnedRemote;
}

const FACTS = '^vostrel\\.(managed|repository)$';

/** Null for a checkout that is kept elsewhere, or nowhere. */
export async function readManagedCheckout(
  root: string,
  authorizedUrl?: string,
): Promise<ManagedCheckout | null> {
  const read = ['config', '--null', '--get-regexp', FACTS];
  const settings = parseGitSettings(await managedGit(root, read).catch(() => ''));
  if (settingOf(settings, 'vostrel.managed') !== 'true') return null;
  const repository = settingOf(settings, 'vostrel.repository') ?? '';
  if (!isManagedRepository(repository)) {
    throw new Error('The managed repository identity is invalid.');
  }
  const remote = await resolveManagedGitRemote(root, repository, authorizedUrl);
  return { root, repository, projectId: repository.slice(3), remote };
}

/** The branch that is checked out, which has to be the one that the caller saw. */
export async function readExpectedBranch(root: string, expected?: string): Promise<string> {
  const branch = branchNameOf(await managedGit(root, ['symbolic-ref', '--quiet', 'HEAD']));
  if (!expected || branch === expected) return branch;
  throw new Error('The checked-out branch changed. Refresh Git state and try again.');
}

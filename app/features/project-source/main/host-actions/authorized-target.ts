import { isRepositoryName, isSameRepositoryName } from '../../../../../base/common/repository-name';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import type { GitPublishState } from '../../contract/publish-state';
import { readVostrelGitCheckout } from '../custody/managed-checkout';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import type { GitPushTarget } from '../publishing/push';
import { getTextOrEmpty, getTrimmedText, type HostPayload } from './host-operation';

/**
 * Returns the only address and branch to which git may push when the cloud service requests the push. Throws an error
 * if the checkout belongs to a different repository. Returns null if the request doesn't restrict where git may push.
 * The user's own git settings then determine the address.
 */
export async function authorizedGitTarget(
  root: string,
  payload: HostPayload,
  { branch, localHeadSha: sha }: GitPublishState,
): Promise<GitPushTarget | null> {
  const { sourceStorageProvider, postCodeAction, authorizedRepository } = payload;
  if (sourceStorageProvider === undefined && postCodeAction !== true) return null;
  const hasKnownBranch =
    sha !== null && branch !== 'HEAD' && getTrimmedText(payload, 'expectedBranch') !== '';
  const authorizedUrl =
    sourceStorageProvider === 'vostrel' ? getTrimmedText(payload, 'managedRemoteUrl') : '';
  const managed = await readVostrelGitCheckout(root, authorizedUrl || undefined);
  if (managed) {
    if (sourceStorageProvider === 'github') {
      throw new Error('The checkout source does not match the authorized provider.');
    }
    if (sourceStorageProvider !== 'vostrel') {
      throw new Error('The managed push has no authorized source provider.');
    }
    if (!authorizedUrl) {
      throw new Error('The managed checkout has no authorized Forge destination.');
    }
    if (!hasKnownBranch) {
      throw new Error('A pinned managed branch and head are required before pushing.');
    }
    const { name: remote, url } = managed.remote;
    return { url, remote, branch, sha, localBranch: branch };
  }
  if (sourceStorageProvider === 'vostrel') {
    throw new Error('The authorized Vostrel source has no verified managed checkout.');
  }
  if (postCodeAction !== true) return null;
  if (sourceStorageProvider !== 'github' || !hasKnownBranch) {
    throw new Error('A verified GitHub branch and head are required before recovery push.');
  }
  const { url, repository } = await readGitHubOrigin(root);
  const isAuthorized =
    isRepositoryName(authorizedRepository) &&
    isSameRepositoryName(repository ?? '', authorizedRepository);
  if (!isAuthorized) {
    throw new Error('The GitHub origin destination cannot be verified for recovery push.');
  }
  return { url, remote: 'origin', branch, sha, localBranch: branch };
}

/**
 * Returns the remote address and branch from which the cloud service may update the checked-out branch. It may not use
 * any others.
 */
export async function getAuthorizedRemoteBranch(
  root: string,
  payload: HostPayload,
): Promise<GitPushTarget> {
  const { postCodeAction, sourceStorageProvider: provider } = payload;
  const expectedBranch = getTextOrEmpty(payload, 'expectedBranch');
  const isKnownProvider = provider === 'github' || provider === 'vostrel';
  if (postCodeAction !== true || !expectedBranch || !isKnownProvider) {
    throw new Error('A conversation-bound Git destination and branch are required.');
  }
  const state = await readCheckoutStateForCommit(root);
  if (state.branch !== expectedBranch) throw new Error('The checked-out branch changed.');
  const target = await authorizedGitTarget(root, payload, state);
  if (!target) throw new Error('The selected Git destination is unavailable.');
  return target;
}

/*
 * Commits the workspace's changes, merges that commit into the project's branch on Vostrel Git and
 * requests a deployment of the result. `prepare` takes the project's git lock twice, first to
 * commit and then to merge and push, and looks up the connection and branches in between without
 * it. `publishFromVostrelGit` hands the resulting source to `requestDeployment`. On both steps,
 * errors without a message for the user are logged and replaced by a general one.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import { runWithoutGitHooks, withProjectGitLock } from '../../../../../base/node/git';
import { isLocalDiskFullMessage } from '../../../../shared/ipc-failure';
import { findLastCommitMergedIntoTrunk } from '../merged-work/last-merged-commit';
import { connectToVostrelGit } from '../publishing/connect-to-vostrel-git';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { GitBranchSyncError } from '../publishing/push';
import { HAS_NEWER_COMMITS, publishSyncError } from '../publishing/push-failure';
import { readCheckedOutBranch } from '../workspace/branch-names';
import { detectDefaultBranch } from '../workspace/default-branch';
import type { PublishContext, PublishFromGitHost } from './deployment-source';
import {
  type DeploymentMerge,
  mergeIntoDeployedBranch,
  WorktreePromotionError,
} from './merge-into-deployed-branch';
import { commitForPublishing } from './publishable-commit';
import { PublishApiError } from './response-json';

/** The author for commits if git's settings name none. */
const PUBLISHER = { name: 'Vostrel User', email: 'user@vostrel.invalid' };

const failed = (reason: string) =>
  new PublishPreparationError('VOSTREL_GIT_PUBLISH_FAILED', reason);
const unreachable = (step: 'to' | 'from') =>
  failed(`Could not publish ${step} Vostrel Git. Check your connection and click Publish again.`);

/**
 * Counts the first try too, so there are at most four retries.
 */
const MAX_ATTEMPTS = 5;

/**
 * Merges the commit into the deployed branch and pushes that. If another computer has pushed in the meantime, also
 * merges that computer's commits, and tries again.
 */
async function promoteWithRetries(promotion: DeploymentMerge): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      // The `await` is needed here: without it, a rejected merge would bypass the `catch` and
      // never be retried.
      return await mergeIntoDeployedBranch(promotion);
    } catch (error) {
      const hasNewerCommits =
        error instanceof GitBranchSyncError && HAS_NEWER_COMMITS.test(error.message);
      // Only a push refused because of newer commits is worth repeating. If the fifth attempt
      // fails that way as well, its error reaches the caller.
      if (!hasNewerCommits || attempt === MAX_ATTEMPTS) throw error;
    }
  }
}

/**
 * Commits the folder's changes, and merges them into the project's main branch on Vostrel Git. Returns the merged
 * commit, from which the app is built.
 */
async function prepare(publishing: PublishContext) {
  const { projectId, workspace, project, options, signal, assertCurrent } = publishing;
  const isCurrent = () => options.isProjectRootRegistered(workspace) && !signal?.aborted;
  const identity = async () => PUBLISHER;
  const commit = await withProjectGitLock(project.root, () => {
    // Checked once the lock is held, because the publishing may have become outdated while waiting
    // for it.
    assertCurrent();
    return commitForPublishing(workspace, { signal, resolveIdentity: identity });
  }).catch((error) => {
    // Wraps git's own message in a `PublishPreparationError`, so that `publishFromVostrelGit`
    // passes it on instead of blaming the connection.
    throw error instanceof PublishPreparationError ? error : failed(getErrorMessage(error));
  });
  const connection = await options.getManagedGitConnection(projectId, workspace, isCurrent);
  const { projectFolder, remote: name } = await connectToVostrelGit(workspace, connection);
  const branch =
    (await detectDefaultBranch(projectFolder)) ??
    (await readCheckedOutBranch(projectFolder)) ??
    'main';
  const remote = { name, url: connection.remoteUrl };
  // `branch` is what the workspace has checked out, which can differ from the branch chosen above
  // from `projectFolder`.
  const branches = { branch: await readCheckedOutBranch(workspace), trunk: branch };
  const mergedHead = await findLastCommitMergedIntoTrunk(
    workspace,
    remote,
    branches,
    options.pullRequests,
  );
  // The lock was released after the commit, so the state is checked again before anything is
  // merged.
  return withProjectGitLock(project.root, async () => {
    assertCurrent();
    // Skips the project's git hooks, because they may be written for another remote, such as GitHub.
    const expected_sha = await runWithoutGitHooks(() =>
      promoteWithRetries({
        root: workspace,
        host: 'Vostrel Git',
        commit,
        branch,
        mergedHead,
        remote,
        identity,
        signal,
      }),
    );
    return { branch, expected_sha, source_provider: 'vostrel' as const };
  });
}

export const publishFromVostrelGit: PublishFromGitHost = async (context, requestDeployment) => {
  const { signal, assertCurrent } = context;
  const source = await prepare(context).catch((error) => {
    const hasMessageForUser =
      error instanceof PublishPreparationError ||
      error instanceof WorktreePromotionError ||
      isLocalDiskFullMessage(getErrorMessage(error));
    // An aborted publishing keeps its original error, whatever its type, and nothing is logged.
    if (signal?.aborted || hasMessageForUser) throw error;
    if (error instanceof GitBranchSyncError) throw publishSyncError(error, 'Vostrel Git');
    console.error('Could not publish to Vostrel Git:', error);
    throw unreachable('to');
  });
  // Preparing can take long, so this prevents a deployment request for a publishing that is no
  // longer current.
  assertCurrent();
  // Not awaited, so the caller gets the branch while the request is still running. Failures
  // surface through the `deployment` promise.
  const deployment = requestDeployment(source).catch((error) => {
    if (signal?.aborted) throw error;
    // Here the cloud service was reached and refused the request, so its own message is shown
    // instead of the advice to check the connection.
    if (error instanceof PublishApiError) throw failed(error.message);
    console.error('Could not publish from Vostrel Git:', error);
    throw unreachable('from');
  });
  return { branch: source.branch, deployment };
};

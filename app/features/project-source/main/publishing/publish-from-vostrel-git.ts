/*
 * Turns the workspace's changes into a commit, promotes that commit to a branch of the managed
 * remote and passes the resulting source to `send`, which starts the deployment. The project's git
 * lock is taken twice, around making the commit and around promoting it, and is free while the
 * connection and the checkout are made ready. Errors that already explain themselves, and
 * cancellations, pass through unchanged, while others are logged and replaced.
 */
import { withoutGitHooks, withProjectGitLock } from '../../../../../base/node/git';
import { checkedOutBranch, detectDefaultBranch } from '../workspace/git-context';
import type { Publishing, PublishSource } from './deployment-source';
import { PublishPreparationError } from './github-publish-state';
import { promoteCommit, WorktreePromotionError } from './promote-commit';
import { preparePublishableCommit } from './publishable-commit';
import { GitBranchSyncError } from './push';
import { publishSyncError } from './push-failure';
import { readyManagedCheckout } from './ready-managed-checkout';

/** Who commits where git doesn't know its user. */
const PUBLISHER = { name: 'Vostrel User', email: 'user@vostrel.invalid' };

const failed = (step: 'to' | 'from') =>
  new PublishPreparationError(
    'VOSTREL_GIT_PUBLISH_FAILED',
    `Could not publish ${step} Vostrel Git. Check your connection and click Publish again.`,
  );

async function prepare(publishing: Publishing) {
  const { projectId, workspace, project, options, signal, assertCurrent } = publishing;
  // Passed on as a function, so that it is evaluated when it is called, and not with the state of
  // this moment.
  const isCurrent = () => options.isProjectRootRegistered(workspace) && !signal?.aborted;
  const identity = async () => PUBLISHER;
  const commit = await withProjectGitLock(project.root, () => {
    // Checked inside the lock, because the publishing may have become outdated while it waited for
    // its turn.
    assertCurrent();
    return preparePublishableCommit(workspace, { signal, resolveIdentity: identity });
  });
  const connection = await options.getManagedGitConnection(projectId, workspace, isCurrent);
  const { projectFolder, remote: name } = await readyManagedCheckout(workspace, connection);
  const branch =
    (await detectDefaultBranch(projectFolder)) ?? (await checkedOutBranch(projectFolder)) ?? 'main';
  return withProjectGitLock(project.root, async () => {
    // The lock was free during the steps above, so the check is repeated before anything is
    // promoted.
    assertCurrent();
    const remote = { name, url: connection.remoteUrl };
    // The project's own hooks speak of the hosts that it knew before.
    const expected_sha = await withoutGitHooks(() =>
      promoteCommit({
        ...{ root: workspace, host: 'Vostrel Git' },
        ...{ commit, branch, remote, identity, signal },
      }),
    );
    return { branch, expected_sha, source_provider: 'vostrel' as const };
  });
}

export const publishFromVostrelGit: PublishSource = async (publishing, send) => {
  const { signal, assertCurrent } = publishing;
  const source = await prepare(publishing).catch((error) => {
    if (signal?.aborted || error instanceof PublishPreparationError) throw error;
    if (error instanceof WorktreePromotionError) throw error;
    if (error instanceof GitBranchSyncError) throw publishSyncError(error, 'Vostrel Git');
    console.error('Could not publish to Vostrel Git:', error);
    throw failed('to');
  });
  assertCurrent();
  // Not awaited, so the caller gets the branch while the deployment is still running. A failure
  // reaches it through the `deployment` promise.
  const deployment = send(source).catch((error) => {
    if (signal?.aborted) throw error;
    console.error('Could not publish from Vostrel Git:', error);
    throw failed('from');
  });
  return { branch: source.branch, deployment };
};

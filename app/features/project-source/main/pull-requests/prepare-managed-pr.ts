/*
 * Brings a branch into the state that a pull request needs and returns its commit. It first checks
 * the repository and the branch names, then commits, merges the base branch if needed, and pushes.
 * If the caller requires that everything is already pushed, changes or a differing remote head are
 * an error. The remote head is read before committing, and both the decision to push and the one
 * to overwrite rely on that value.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import { assertNoGitOperationInProgress, readCurrentBranch } from '../../../../../base/node/git';
import { type ManagedCheckout, readBranchAndAssertExpected } from '../custody/managed-checkout';
import { managedGit } from '../custody/pinned-remote';
import { COMMIT_FIRST } from '../publishing/publish-pr';
import { pushGitBranch } from '../publishing/push';
import { createBranchPushErrorHandler } from '../publishing/push-failure';
import { readRemoteHead } from '../publishing/remote-head';
import { getRemoteCommitIfSafeToOverwrite } from '../publishing/replaced-commit';
import type { PullRequestToCreate } from '../workspace/observation/pull-requests';
import {
  commitForPr,
  type PullRequestDraftServices,
  readCheckoutStateForPr,
} from './commit-for-pr';

/** Matches the error of Git LFS if the git host doesn't support it. */
const LACKS_STORE = /not found: \S+\/info\/lfs\//;

async function assertBranches(root: string, branch: string, base: string): Promise<void> {
  // A name with a leading hyphen could be read as an option by Git commands, so it is refused
  // before any command receives it.
  if ([branch, base].some((name) => !name || name.startsWith('-'))) {
    throw new Error('A valid PR branch is required.');
  }
  // Checks only the base branch's name. The other branch is checked out, so its name must be valid.
  await managedGit(root, ['check-ref-format', '--branch', base]);
  if (branch === base) throw new Error('Create a feature branch before opening a PR.');
}

/** Commits and pushes all changes for a pull request, and returns the commit that the remote then has. */
export async function prepareManagedPr(
  { remote, root }: ManagedCheckout,
  request: PullRequestToCreate,
  writing: PullRequestDraftServices,
  mergeBaseIfNeeded: () => Promise<void>,
): Promise<string> {
  const { branch, baseBranch, requireAlreadyPushed } = request;
  const git = (args: readonly string[]) => managedGit(root, args);
  const unfinished = 'Finish the in-progress Git operation before creating a PR.';
  await assertNoGitOperationInProgress(root, unfinished);
  await assertBranches(root, branch, baseBranch);
  await readBranchAndAssertExpected(root, branch);
  const state = await readCheckoutStateForPr(root, request);
  if (state.conflicted > 0) throw new Error('Resolve merge conflicts before creating a PR.');

  const remoteHead = await readRemoteHead(git, remote.url, branch);
  if (requireAlreadyPushed && (state.hasChanges || remoteHead !== state.localHeadSha)) {
    throw new Error(COMMIT_FIRST);
  }
  await commitForPr(root, state, request, writing, remote.name);
  // Merging the base could create a commit that isn't on the remote, which `requireAlreadyPushed`
  // rules out.
  if (!requireAlreadyPushed) await mergeBaseIfNeeded();
  // Checks the branch a second time, because another one could have been checked out while the
  // steps above ran.
  await readBranchAndAssertExpected(root, branch);
  const currentBranch = await readCurrentBranch(root);
  // Read only now, because the commit and the merge above can both move the branch.
  const sha = currentBranch?.commit ?? (await git(['rev-parse', 'HEAD']));
  // Nothing new was committed or merged and the remote already has this commit, so no push is
  // needed.
  if (sha === remoteHead) return sha;
  const target = {
    url: remote.url,
    remote: remote.name,
    branch,
    sha,
    localBranch: branch,
    replaceableRemoteCommit: await getRemoteCommitIfSafeToOverwrite(root, branch, remoteHead),
  };
  const pushed = await pushGitBranch(root, {
    target,
    strictRemoteUrl: true,
    env: process.env,
  }).catch((error) => {
    // Only the missing LFS endpoint gets its own message. Other errors go to the general handler,
    // whose result is then checked like that of a normal push.
    if (!LACKS_STORE.test(getErrorMessage(error)))
      return createBranchPushErrorHandler(branch)(error);
    throw new Error(
      'This branch uses Git LFS, which Vostrel Git does not support. Ask the agent to recreate the branch’s commits without Git LFS, then try again.',
    );
  });
  if (!pushed.success) throw new Error(pushed.error);
  return sha;
}

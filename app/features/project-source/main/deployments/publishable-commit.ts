/*
 * Turns the state of a checkout into one commit hash that can be published. It first refuses
 * states that can't be committed, then commits if there are changes, and finally checks the
 * workspace again before reading `HEAD`. A workspace without changes keeps its existing commit.
 */
import { resolvedGitPath, runGit } from '../../../../../base/node/git';
import { createGitCommit, type GitCommitOptions } from '../publishing/commit';
import { adaptToCommitMessageStyle } from '../publishing/commit-message-style';
import { assertCommittableAndReadState, type CommitErrors } from '../publishing/committable-state';
import { assertCleanWorkspace, PublishPreparationError } from '../publishing/github-publish-state';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { assertNoUncommittedSubmoduleChanges } from '../publishing/submodule-changes';

/**
 * Functions rather than ready-made errors, so an error is created only when its case occurs.
 */
const REFUSALS: CommitErrors = {
  notRoot: () =>
    new Error(
      'Open the repository root before publishing so changes outside this project are not committed.',
    ),
  operationInProgress: () =>
    new Error('Finish or abort the Git operation in progress before publishing.'),
  detached: () => new Error('Check out a local branch before publishing.'),
};

/** Commits all changes in the workspace, and returns the commit that contains them. */
export async function commitForPublishing(
  root: string,
  options: Pick<GitCommitOptions, 'env' | 'resolveIdentity' | 'signal'>,
  gitPath = resolvedGitPath,
): Promise<string> {
  const { hasChanges, hasHead } = await assertCommittableAndReadState(root, REFUSALS, gitPath);
  // Without changes and without a first commit, there is no `HEAD` to return. Without changes but
  // with a commit, the code skips to the final check.
  if (!hasChanges && !hasHead) {
    throw new PublishPreparationError(
      'EMPTY_WORKSPACE',
      'Git is ready. Add project files before publishing.',
    );
  }
  if (hasChanges) {
    await assertNoUncommittedSubmoduleChanges(root, gitPath);
    // A repository without commits has no earlier messages whose style could be adopted.
    const message = hasHead
      ? await adaptToCommitMessageStyle(root, 'Save changes for publishing')
      : 'Initial commit';
    const result = await createGitCommit(root, message, { ...options, gitPath });
    if (!result.success) {
      // Checks the state again: it isn't an error if the commit failed because someone else has already committed the
      // changes.
      const currentState = await readCheckoutStateForCommit(root, { gitPath });
      // The failure is ignored only if a commit exists and no changes are left. Otherwise, the
      // returned commit would lack some of the user's files.
      if (!currentState.hasHead || currentState.hasChanges) {
        throw new Error(result.error || 'Could not commit workspace changes.');
      }
    }
  }
  // Also runs if nothing was committed above, so `HEAD` is returned only after this check has
  // passed.
  await assertCleanWorkspace(root, gitPath);
  return runGit(['rev-parse', 'HEAD'], root, { gitPath });
}

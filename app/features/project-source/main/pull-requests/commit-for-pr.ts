import { runGit } from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import type { AllowedRoot } from '../files/allowed-roots';
import { createGitCommit, findCommitObstacle, type GitCommitOptions } from '../publishing/commit';
import { draftCommitMessageUnlessFilesChange } from '../publishing/commit-snapshot';
import { commitWithDraft } from '../publishing/commit-with-draft';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { assertNoUncommittedSubmoduleChanges } from '../publishing/submodule-changes';
import {
  draftGitCommitMessageForProject,
  type GenerateCommitDraft,
  PLAIN_MESSAGE,
} from '../workspace/actions/suggest-commit-message';
import type { PullRequestToCreate } from '../workspace/observation/pull-requests';
import { createNoChangesError, type GeneratePullRequestDraft } from './pull-request-drafts';

/** The services that draft commit messages and pull request texts, and find the author of commits. */
export interface PullRequestDraftServices extends Pick<GitCommitOptions, 'resolveIdentity'> {
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  generateCommitDraft: GenerateCommitDraft;
  generatePullRequestDraft: GeneratePullRequestDraft;
}

/** Returns the state of the checkout. Throws if a submodule has changes that the pull request should contain. */
export async function readCheckoutStateForPr(
  root: string,
  { keepsChangesUncommitted }: Pick<PullRequestToCreate, 'keepsChangesUncommitted'>,
): Promise<GitPublishState> {
  const state = await readCheckoutStateForCommit(root);
  if (state.hasChanges && !keepsChangesUncommitted) await assertNoUncommittedSubmoduleChanges(root);
  return state;
}

/**
 * Commits all changes, because a pull request contains only committed work. If there are no changes, or if they should
 * stay uncommitted, only checks that the branch has commits that the remote's base branch lacks.
 */
export async function commitForPr(
  root: string,
  state: GitPublishState,
  request: PullRequestToCreate,
  { resolveIdentity, ...services }: PullRequestDraftServices,
  remoteName = 'origin',
): Promise<void> {
  const { baseBranch, guest, keepsChangesUncommitted } = request;
  if (!state.hasChanges || keepsChangesUncommitted) {
    const remoteBase = `refs/remotes/${remoteName}/${baseBranch}`;
    const list = ['rev-list', '--max-count=1', '--ignore-missing', 'HEAD', '--not', remoteBase];
    if (!(await runGit([...list, '--'], root))) throw createNoChangesError(request);
    return;
  }
  const obstacle = await findCommitObstacle(root, { resolveIdentity });
  if (obstacle) throw new Error(obstacle);

  // Uses a standard message if no model is available.
  const standardDraft = { message: request.conversationTitle?.trim() || PLAIN_MESSAGE };
  const generateCommitDraft: GenerateCommitDraft = (changes) =>
    services.generateCommitDraft(changes).catch(() => standardDraft);
  const draftRequest = {
    branch: request.branch,
    conversation_title: request.conversationTitle,
    model_selection: request.model_selection,
  };
  const servicesWithFallback = { ...services, generateCommitDraft };
  const draftMessage = () =>
    draftCommitMessageUnlessFilesChange(root, () =>
      draftGitCommitMessageForProject(root, draftRequest, servicesWithFallback, { guest }),
    );

  const commit = (message: string) => createGitCommit(root, message, { resolveIdentity, guest });
  const message = request.commitMessage?.trim();
  const result = message
    ? await commit(message)
    : await commitWithDraft(root, state, draftMessage, commit, { guest });
  if (!result.success) throw new Error(result.error);
}

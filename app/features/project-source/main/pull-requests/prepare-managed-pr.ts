import { assertNoGitOperationInProgress } from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import { managedGit } from '../custody/pinned-remote';
import { createGitCommit, type GitCommitOptions } from '../publishing/commit';
import { commitWithDraft } from '../publishing/kept-message';
import { readGitPublishState } from '../publishing/publish-state';
import { pushGitBranch } from '../publishing/push';
import type { CreatePullRequest } from '../workspace/observation/pull-requests';
import { type ManagedCheckout, readExpectedBranch } from './managed-checkout';

export interface CommitWriting extends Pick<GitCommitOptions, 'resolveIdentity'> {
  draftCommitMessage(
    checkout: ManagedCheckout,
    request: CreatePullRequest,
    state: GitPublishState,
  ): Promise<string>;
}

const COMMIT_FIRST = 'Commit and push this branch before opening the PR.';

async function assertBranches(root: string, branch: string, base: string): Promise<void> {
  for (const name of [branch, base]) {
    if (!name || name.startsWith('-')) throw new Error('A valid PR branch is required.');
    await managedGit(root, ['check-ref-format', '--branch', name]);
  }
  if (branch === base) throw new Error('Create a feature branch before opening a PR.');
}

/** Commits and pushes what the pull request is to propose. */
export async function prepareManagedPr(
  checkout: ManagedCheckout,
  request: CreatePullRequest,
  { draftCommitMessage, resolveIdentity }: CommitWriting,
): Promise<void> {
  const { remote, root } = checkout;
  const { branch, baseBranch, commitMessage, requireAlreadyPushed } = request;
  const git = (...args: string[]) => managedGit(root, args);
  const unfinished = 'Finish the in-progress Git operation before creating a PR.';
  await assertNoGitOperationInProgress(root, unfinished);
  await assertBranches(root, branch, baseBranch);
  await readExpectedBranch(root, branch);
  const state = await readGitPublishState(root);
  if (state.conflicted > 0) throw new Error('Resolve merge conflicts before creating a PR.');

  const listed = await git('ls-remote', '--heads', remote.url, `refs/heads/${branch}`);
  const [remoteHead] = listed.split(/\s/);
  if (
    requireAlreadyPushed &&
    (state.hasChanges || remoteHead !== (await git('rev-parse', 'HEAD')))
  ) {
    throw new Error(COMMIT_FIRST);
  }
  if (state.hasChanges) {
    const commit = (message: string) => createGitCommit(root, message, { resolveIdentity });
    const message = commitMessage?.trim();
    const draft = () => draftCommitMessage(checkout, request, state);
    const result = await (message ? commit(message) : commitWithDraft(root, state, draft, commit));
    if (!result.success) throw new Error(result.error);
  }
  await readExpectedBranch(root, branch);
  const sha = await git('rev-parse', 'HEAD');
  if (sha === remoteHead) return;
  const target = { url: remote.url, remote: remote.name, branch, sha, localBranch: branch };
  const pushed = await pushGitBranch(root, { target, strictRemoteUrl: true, env: process.env });
  if (!pushed.success) throw new Error(pushed.error);
}

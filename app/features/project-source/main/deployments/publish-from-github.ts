import { messageOf } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { returnOnGitError, runGit, withProjectGitLock } from '../../../../../base/node/git';
import { suggestedRepositoryName } from '../custody/custody-route';
import { ensureGithubRepository } from '../github-sync/ensure-github-repository';
import {
  getCommitter,
  getGitHubPushEnvironment,
  pushToGitHub,
} from '../github-sync/sync-github-repository';
import { findLastMergedCommit, wasInPullRequest } from '../merged-work/last-merged-commit';
import {
  assertCleanWorkspace,
  type GithubPublishState,
  PublishPreparationError,
  resolveGithubPublishState,
  TRUNKS,
} from '../publishing/github-publish-state';
import { GitBranchSyncError } from '../publishing/push';
import { publishSyncError } from '../publishing/push-failure';
import type { PublishContext, PublishFromGitHost } from './deployment-source';
import { ensureGithubDeploymentInstallation } from './github-installation';
import {
  assertDeployedBranchUnchanged,
  type DeploymentMerge,
  mergeIntoDeployedBranch,
  WorktreePromotionError,
} from './merge-into-deployed-branch';
import { commitForPublishing } from './publishable-commit';

const GITHUB_REQUEST_TIMEOUT_MS = 10_000;

/**
 * Returns the branch from which the repository is deployed: its default branch if that is “main” or “master”, or else
 * one with such a name.
 */
async function findDeploymentBranch(
  root: string,
  { remoteUrl, remoteName }: GithubPublishState,
  env: NodeJS.ProcessEnv,
): Promise<string> {
  const read = (...args: string[]) => runGit(args, root, { env }).catch(returnOnGitError(''));
  const refs = TRUNKS.map((name) => `refs/heads/${name}`);
  const lines = (await read('ls-remote', '--symref', '--', remoteUrl, 'HEAD', ...refs)).split('\n');
  const isListed = (pattern: RegExp) => lines.some((line) => pattern.test(line));
  for (const name of TRUNKS)
    if (isListed(new RegExp(`^ref:\\s+refs/heads/${name}\\s+HEAD$`))) return name;
  for (const name of TRUNKS) if (isListed(new RegExp(`^\\w+\\s+refs/heads/${name}$`))) return name;
  for (const name of TRUNKS) {
    for (const ref of [`refs/heads/${name}`, `refs/remotes/${remoteName}/${name}`]) {
      if (await read('rev-parse', '--verify', '--quiet', ref)) return name;
    }
  }
  throw new WorktreePromotionError(
    'DEPLOYMENT_BRANCH_MISSING',
    'The connected GitHub repository does not have a main or master branch to deploy.',
  );
}

const sourceChanged = (message: string) =>
  new PublishPreparationError('GITHUB_SOURCE_CHANGED', message);

const isSameState = (one: GithubPublishState, other: GithubPublishState) =>
  (['repositoryFullName', 'branch', 'expectedSha', 'remoteName', 'localBranch'] as const).every(
    (part) => one[part] === other[part],
  );

async function push(
  workspace: string,
  state: GithubPublishState,
  access: Parameters<typeof pushToGitHub>[2],
): Promise<void> {
  await pushToGitHub(workspace, state, access).catch((error) => {
    throw publishSyncError(error);
  });
  if (isSameState(state, await resolveGithubPublishState(workspace))) return;
  throw sourceChanged('The GitHub source changed during upload. Click Publish again.');
}

/** Pushes the folder's commit to its own branch on GitHub, and merges it into the branch that is deployed. */
async function prepare(
  publishing: PublishContext,
): Promise<{ promotion: DeploymentMerge; merged: string; state: GithubPublishState }> {
  const { projectId, workspace, project, options, signal, assertCurrent } = publishing;
  const { commands } = options;
  assertCurrent();
  const { env, resolveIdentity } = await getCommitter(workspace, { commands });
  const identity = async () => {
    const author = await resolveIdentity();
    assertCurrent();
    return author;
  };
  await commitForPublishing(workspace, { env, signal, resolveIdentity: identity });

  const repository = await ensureGithubRepository(workspace, {
    assertCurrent,
    commands,
    knownRepository: project.repository,
    repositoryName: suggestedRepositoryName(project.root),
    signal: AbortSignal.timeout(GITHUB_REQUEST_TIMEOUT_MS),
  });
  const state = await resolveGithubPublishState(workspace, { allowUnpushed: true });
  if (project.repository && !isSameRepositoryName(project.repository, state.repositoryFullName)) {
    throw sourceChanged(
      'The workspace remote does not match the project’s GitHub repository. Reconnect the correct remote before publishing.',
    );
  }
  assertCurrent();
  await push(workspace, state, { commands, repositoryId: repository?.id });
  if (!project.repository) {
    const { name, root: path } = project;
    const registered = { fullName: state.repositoryFullName, id: repository?.id };
    // Ignores a failure, because the next sync with GitHub registers the repository, too.
    await options
      .registerRepository({ id: projectId, name, path }, registered, assertCurrent)
      .catch((error) => console.warn('The new repository could not be registered:', error));
  }

  const { remoteUrl: url, remoteName: name, expectedSha: commit } = state;
  const writeAccess = await getGitHubPushEnvironment(workspace, url, {
    commands,
    repositoryId: repository?.id,
  });
  const branch = TRUNKS.includes(state.branch)
    ? state.branch
    : await findDeploymentBranch(workspace, state, writeAccess);
  const remote = { name, url };
  const sides = { branch: state.branch, trunk: branch };
  const known = findLastMergedCommit(workspace, remote, sides, options.pullRequests);
  // Without a sign-in to GitHub's API, pull requests can't be listed. The commits are then compared by git, which may
  // still have access.
  const mergedHead = await known.catch(async (error) => {
    const work = { commit, trunk: branch };
    const isProposed = await wasInPullRequest(workspace, remote, work, writeAccess).catch(
      (failure) => {
        throw publishSyncError(failure);
      },
    );
    if (!isProposed) return null;
    throw new PublishPreparationError(
      'GITHUB_PULL_REQUESTS_UNKNOWN',
      `This branch had a pull request on GitHub, but Vostrel can’t check whether it was merged. Publishing now could bring back changes that others have removed. ${messageOf(error)}`,
    );
  });
  const promotion: DeploymentMerge = {
    root: workspace,
    commit,
    signal,
    host: 'GitHub',
    env: writeAccess,
    remote,
    identity,
    branch,
    mergedHead,
  };
  const merged = await mergeIntoDeployedBranch(promotion).catch((error) => {
    throw error instanceof GitBranchSyncError ? publishSyncError(error) : error;
  });
  return { promotion, merged, state };
}

export const publishFromGitHub: PublishFromGitHost = async (context, requestDeployment) => {
  const { projectId, workspace, project, accessToken, options, signal, assertCurrent } = context;
  const { promotion, merged, state } = await withProjectGitLock(project.root, () =>
    prepare(context),
  );
  assertCurrent();
  const { repositoryFullName } = state;
  const source = { projectId, repositoryFullName };
  // This can take minutes, because the user may first have to grant the GitHub App access.
  await ensureGithubDeploymentInstallation(source, accessToken, options, signal);
  return withProjectGitLock(project.root, async () => {
    assertCurrent();
    await assertCleanWorkspace(workspace);
    await assertDeployedBranchUnchanged(promotion, merged);
    assertCurrent();
    const { branch } = promotion;
    const deployment = requestDeployment({
      repository_full_name: repositoryFullName,
      branch,
      expected_sha: merged,
    });
    return { branch, deployment };
  });
};

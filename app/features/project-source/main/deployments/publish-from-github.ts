/*
 * Publishes a project through GitHub: it commits and pushes the workspace's branch, merges it into
 * the deployed branch and requests a deployment of the resulting commit. The work is split into
 * two phases that each hold the project's git lock, with an unlocked wait for the GitHub App
 * between them. The second phase therefore checks again that the workspace and the deployed branch
 * are as the first one left them. `assertCurrent` is repeated along the way, so that a cancelled
 * publish or an unregistered folder stops before the next step.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { returnOnGitError, runGit, withProjectGitLock } from '../../../../../base/node/git';
import { suggestedRepositoryName } from '../custody/custody-route';
import { ensureGithubRepository } from '../github-sync/ensure-github-repository';
import {
  getGitHubPushEnvironment,
  getIdentityForNewCommits,
  pushToGitHub,
} from '../github-sync/sync-github-repository';
import {
  findLastCommitMergedIntoTrunk,
  hasPullRequestForUnmergedCommits,
} from '../merged-work/last-merged-commit';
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
  createMissingBranchError,
  type DeploymentMerge,
  mergeIntoDeployedBranch,
} from './merge-into-deployed-branch';
import { commitForPublishing } from './publishable-commit';

const GITHUB_REQUEST_TIMEOUT_MS = 10_000;

/**
 * Returns the branch from which the repository is deployed: its default branch if that is “main” or “master”, and
 * otherwise another branch with one of these names. Without `env`, git uses the default credentials for the remote.
 */
export async function findDeploymentBranch(
  root: string,
  { remoteUrl, remoteName }: Pick<GithubPublishState, 'remoteUrl' | 'remoteName'>,
  env?: NodeJS.ProcessEnv,
): Promise<string> {
  // Turns a failing git command into empty output, so a remote that can't be read looks the same
  // as one without matching branches.
  const readOrNothing = (...args: string[]) =>
    runGit(args, root, { env }).catch(returnOnGitError(''));
  const refs = TRUNKS.map((name) => `refs/heads/${name}`);
  // `--symref` adds a line such as `ref: refs/heads/main HEAD`, which names the default branch, to
  // the usual lines of hash and ref. The `--` keeps git from reading the URL as an option.
  const remoteRefs = await readOrNothing('ls-remote', '--symref', '--', remoteUrl, 'HEAD', ...refs);
  const lines = remoteRefs.split('\n');
  const isListed = (pattern: RegExp) => lines.some((line) => pattern.test(line));

  // The default branch wins over the order in `TRUNKS`: if a repository has both names and `HEAD`
  // points to `master`, the result is `master`.
  const defaultBranch = TRUNKS.find((name) =>
    isListed(new RegExp(`^ref:\\s+refs/heads/${name}\\s+HEAD$`)),
  );
  if (defaultBranch) return defaultBranch;
  // `^\w+` matches a commit hash but not `ref:`, so the line about the default branch can't count
  // as proof that the branch exists.
  const remoteBranch = TRUNKS.find((name) => isListed(new RegExp(`^\\w+\\s+refs/heads/${name}$`)));
  if (remoteBranch) return remoteBranch;
  // The branches on this computer only count if the repository on GitHub is empty or can't be read.
  const localNames = remoteRefs ? [] : TRUNKS;
  for (const name of localNames) {
    // Checks the local branch first and then the last fetched state of the remote one. With
    // `--quiet`, a missing ref prints no error, and the empty result moves the loop on.
    for (const ref of [`refs/heads/${name}`, `refs/remotes/${remoteName}/${name}`]) {
      const commit = await readOrNothing('rev-parse', '--verify', '--quiet', ref);
      if (commit) return name;
    }
  }
  throw createMissingBranchError('GitHub repository');
}

const sourceChanged = (message: string) =>
  new PublishPreparationError('GITHUB_SOURCE_CHANGED', message);

/**
 * Includes `expectedSha`, so a new commit on the same branch counts as a different state, not just
 * a switch of branch or repository.
 */
const isSameState = (first: GithubPublishState, second: GithubPublishState) =>
  first.repositoryFullName === second.repositoryFullName &&
  first.branch === second.branch &&
  first.expectedSha === second.expectedSha &&
  first.remoteName === second.remoteName &&
  first.localBranch === second.localBranch;

async function push(
  workspace: string,
  state: GithubPublishState,
  access: Parameters<typeof pushToGitHub>[2],
): Promise<void> {
  await pushToGitHub(workspace, state, access).catch((error) => {
    throw publishSyncError(error);
  });
  // The git lock doesn't stop the user from running git commands during the upload. Reading the
  // state again reveals a commit or branch switch made meanwhile, which would otherwise be merged
  // or left out unnoticed.
  const currentState = await resolveGithubPublishState(workspace);
  if (!isSameState(state, currentState)) {
    throw sourceChanged('The GitHub source changed during upload. Click Publish again.');
  }
}

/**
 * Returns the branch's last commit that was merged through a pull request, or null if there is none. Throws if the
 * branch had a pull request, but Vostrel can't check whether it was merged.
 */
async function findMergedHead(
  { workspace, options }: PublishContext,
  { branch, expectedSha, remoteName, remoteUrl }: GithubPublishState,
  deployedBranch: string,
  env: NodeJS.ProcessEnv,
): Promise<string | null> {
  const remote = { name: remoteName, url: remoteUrl };
  const branches = { branch, trunk: deployedBranch };
  try {
    return await findLastCommitMergedIntoTrunk(workspace, remote, branches, options.pullRequests);
  } catch (error) {
    // The lookup of pull requests failed, for example because the user isn't signed in to `gh`.
    // Git is asked instead whether the unmerged commits had a pull request, which is enough to
    // decide if the failure matters.
    const commits = { commit: expectedSha, trunk: deployedBranch };
    const hadPullRequest = await hasPullRequestForUnmergedCommits(
      workspace,
      remote,
      commits,
      env,
    ).catch((gitError) => {
      throw publishSyncError(gitError);
    });
    // Without a pull request nothing can have been merged through one, so the failed lookup is
    // ignored and the branch is merged as usual.
    if (!hadPullRequest) return null;
    throw new PublishPreparationError(
      'GITHUB_PULL_REQUESTS_UNKNOWN',
      `Vostrel couldn’t check whether this branch’s pull request was merged on GitHub. If it was, publishing the branch could bring back changes that others have removed. ${getErrorMessage(error)}`,
    );
  }
}

/** Commits the folder's changes, pushes its branch to GitHub, and merges this branch into the one that is deployed. */
async function prepare(
  context: PublishContext,
): Promise<{ promotion: DeploymentMerge; merged: string; state: GithubPublishState }> {
  const { projectId, workspace, project, options, signal, assertCurrent } = context;
  const { commands } = options;
  assertCurrent();
  const { env, resolveIdentity } = await getIdentityForNewCommits(workspace, { commands });
  // Passed on as a function, so that the author is resolved when a commit or merge asks for it.
  // Resolving can take time, hence the check before the author is used.
  const identity = async () => {
    const author = await resolveIdentity();
    assertCurrent();
    return author;
  };
  // Must precede reading the publish state, because `expectedSha` has to include the changes that
  // were still uncommitted.
  await commitForPublishing(workspace, { env, signal, resolveIdentity: identity });

  // Uses its own time limit of 10 seconds instead of the publish's signal. A cancellation is
  // noticed through `assertCurrent`.
  const repository = await ensureGithubRepository(workspace, {
    assertCurrent,
    commands,
    knownRepository: project.repository,
    repositoryName: suggestedRepositoryName(project.root),
    signal: AbortSignal.timeout(GITHUB_REQUEST_TIMEOUT_MS),
  });
  // The commit made above may not be on GitHub yet, so unpushed work is accepted here; the push
  // follows below.
  const state = await resolveGithubPublishState(workspace, { allowUnpushed: true });
  // Has to come before the push. If the remote was changed to another repository, the user's
  // commits would otherwise be uploaded there.
  if (project.repository && !isSameRepositoryName(project.repository, state.repositoryFullName)) {
    throw sourceChanged(
      'The workspace remote does not match the project’s GitHub repository. Reconnect the correct remote before publishing.',
    );
  }
  assertCurrent();
  await push(workspace, state, { commands, repositoryId: repository?.id });
  // Applies while the project has no saved repository. A failure to save it just logs a warning,
  // because the push has already succeeded; the project then still lacks a repository, so a later
  // publish tries again.
  if (!project.repository) {
    const { name, root: path } = project;
    const newRepository = { fullName: state.repositoryFullName, id: repository?.id };
    await options
      .registerRepository({ id: projectId, name, path }, newRepository, assertCurrent)
      .catch((error) =>
        console.warn(
          `Publishing continues, but ${newRepository.fullName} could not be saved as the GitHub repository of ${name}:`,
          error,
        ),
      );
  }

  const writeAccess = await getGitHubPushEnvironment(workspace, state.remoteUrl, {
    commands,
    repositoryId: repository?.id,
  });
  // When the workspace is itself on `main` or `master`, that branch is deployed and no search is
  // needed.
  const deployedBranch = TRUNKS.includes(state.branch)
    ? state.branch
    : await findDeploymentBranch(workspace, state, writeAccess);
  // Carries the pushed commit's hash rather than the branch name, so the merge takes exactly what
  // was uploaded even if the branch moves on. The same object is used after the wait to check the
  // deployed branch.
  const promotion: DeploymentMerge = {
    root: workspace,
    commit: state.expectedSha,
    signal,
    host: 'GitHub',
    env: writeAccess,
    remote: { name: state.remoteName, url: state.remoteUrl },
    identity,
    branch: deployedBranch,
    mergedHead: await findMergedHead(context, state, deployedBranch, writeAccess),
  };
  // Sync errors from git are translated for the user. Others, such as a refusal that already has
  // its own code, pass through unchanged.
  const merged = await mergeIntoDeployedBranch(promotion).catch((error) => {
    throw error instanceof GitBranchSyncError ? publishSyncError(error) : error;
  });
  return { promotion, merged, state };
}

export const publishFromGitHub: PublishFromGitHost = async (context, requestDeployment) => {
  const { projectId, workspace, project, accessToken, options, signal, assertCurrent } = context;
  // Locks by the project's root, not the workspace, because a project's worktrees share one
  // repository and its branches.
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
    // Files edited during the wait aren't part of `merged`, so a changed workspace has to stop the
    // publish instead of deploying older content.
    await assertCleanWorkspace(workspace);
    await assertDeployedBranchUnchanged(promotion, merged);
    assertCurrent();
    const { branch } = promotion;
    // Sends the request while the project is locked, so that no other chat can change the branch first.
    const deployment = requestDeployment({
      repository_full_name: repositoryFullName,
      branch,
      expected_sha: merged,
    });
    // The request is returned as a promise inside an object, which `async` functions don't unwrap.
    // The lock is thus released once the request has been started, without waiting for the
    // service's answer.
    return { branch, deployment };
  });
};

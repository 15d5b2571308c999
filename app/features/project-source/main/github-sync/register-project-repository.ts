import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import type { CheckoutServices } from '../checkouts/checkout-services';
import type { GitHubAccess } from '../checkouts/github-connection';
import { lookupGithubRepositoryIdentity, readGhToken } from '../checkouts/github-identity';
import type { GitHubRepositoryTarget } from './created-repository-record';
import { registerGithubSyncRepository } from './register-synced-repository';
import { GitHubSyncError } from './sync-github-repository';

type Services = Pick<
  CheckoutServices,
  'apiBaseUrl' | 'deviceSession' | 'getAccessToken' | 'getBackend'
> & { github: Pick<GitHubAccess, 'repositoryToken'> };

/** Registers a project's repository in the cloud service, together with its folder on this computer. */
export async function registerProjectRepository(
  repository: GitHubRepositoryTarget,
  project: { id: string; name: string; path: string },
  services: Services & { assertCurrent: () => void },
): Promise<void> {
  const { apiBaseUrl, assertCurrent, deviceSession, getAccessToken, getBackend, github } = services;
  const runtime = getBackend()?.getRuntimeSessionIdentity();
  if (!runtime) {
    throw new GitHubSyncError(
      'GITHUB_PROJECT_LINK_FAILED',
      'Wait for this computer to connect, then retry Sync GitHub to finish linking the repository.',
      true,
    );
  }
  await registerGithubSyncRepository(repository, {
    apiBaseUrl,
    getAccessToken,
    assertCurrent,
    project,
    device: { deviceId: deviceSession.getMachineId(), originRuntimeId: runtime.runtimeId },
    resolveGithubToken: github.repositoryToken,
  });
}

/**
 * Updates the project's repository in the cloud service. This is necessary if the repository was renamed on GitHub, or
 * if it couldn't be identified before, for example because the user wasn't signed in.
 */
export async function updateRepositoryRecordInCloud(
  projectId: string,
  services: Services & Pick<CheckoutServices, 'readProjectSource'>,
): Promise<void> {
  const project = await services.readProjectSource(projectId);
  if (!project?.path || project.provider === 'vostrel') return;
  const { name, path, repository: registeredName } = project;
  const { repository: originName } = await readGitHubOrigin(path);
  if (!originName) return;
  if (registeredName) {
    const appToken = await services.github.repositoryToken(registeredName);
    const token = appToken ?? (await readGhToken(path));
    if (!token) return;
    // GitHub resolves former repository names to the current one. If the names still differ, the origin is a different
    // repository.
    const { repository_full_name: currentName } = await lookupGithubRepositoryIdentity(
      registeredName,
      token,
    );
    if (!isSameRepositoryName(currentName, originName)) return;
  }
  await registerProjectRepository(
    { fullName: originName },
    { id: projectId, name, path },
    { ...services, assertCurrent: () => {} },
  );
}

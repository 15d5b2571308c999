/*
 * Registers a project's GitHub repository together with the identity of this device and its
 * running backend. Sync errors are replaced by messages that tell the user what to retry, and
 * other errors pass through unchanged.
 */
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import { registerGithubSyncRepository } from '../../features/project-source/main/github-sync/register-synced-repository';
import { GitHubSyncError } from '../../features/project-source/main/github-sync/sync-github-repository';
import type { RepositoryLink } from '../../features/runtime-handoff/main/handoff-options';

/** Tells the cloud service which repository a project has got while its chat was made ready to move. */
export async function linkProjectRepository(
  { projectId, projectName, projectPath, repository, githubToken, assertCurrent }: RepositoryLink,
  { apiBaseUrl, getAccessToken, getBackend }: CheckoutServices,
): Promise<void> {
  const runtime = getBackend()?.getRuntimeSessionIdentity();
  const deviceId = getBackend()?.getSessionStorage()?.getMachineId();
  // A missing backend, session or storage also ends up here, since the optional chaining above
  // turns each into an undefined value.
  if (!runtime || !deviceId) {
    throw new Error('Desktop runtime is unavailable. Retry Continue on Cloud.');
  }
  await registerGithubSyncRepository(
    { fullName: repository },
    {
      ...{ apiBaseUrl, getAccessToken, assertCurrent },
      project: { id: projectId, name: projectName, path: projectPath },
      device: { deviceId, originRuntimeId: runtime.runtimeId },
      // Hands over the token that came with the link, so no other lookup takes place.
      resolveGithubToken: async () => githubToken,
    },
  ).catch((cause) => {
    if (!(cause instanceof GitHubSyncError)) throw cause;
    const message =
      cause.code === 'GITHUB_SOURCE_CHANGED'
        ? 'Could not verify the new GitHub repository. Check repository access and retry.'
        : 'Could not link the GitHub repository to this project. Retry Continue on Cloud.';
    // The original error stays attached as `cause`, since the new message drops its code.
    throw new Error(message, { cause });
  });
}

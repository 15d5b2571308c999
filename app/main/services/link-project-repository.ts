/*
 * Registers a project's GitHub repository with the cloud service, using the token that came with
 * the link, and rewords sync failures as messages that say what to retry.
 */
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import { registerProjectRepository } from '../../features/project-source/main/github-sync/register-project-repository';
import { GitHubSyncError } from '../../features/project-source/main/github-sync/sync-github-repository';
import type { RepositoryLink } from '../../features/runtime-handoff/main/handoff-options';

/**
 * Tells the cloud service which GitHub repository now contains the project's code. Called when a chat of the project
 * moves to the cloud.
 */
export async function linkProjectRepository(
  { projectId, projectName, projectPath, repository, githubToken, assertCurrent }: RepositoryLink,
  checkoutServices: CheckoutServices,
): Promise<void> {
  // Covers both a missing backend and a backend without a session identity; in either case nothing
  // is registered.
  if (!checkoutServices.getBackend()?.getRuntimeSessionIdentity()) {
    throw new Error('Desktop runtime is unavailable. Retry Continue on Cloud.');
  }
  const project = { id: projectId, name: projectName, path: projectPath };
  // The entries after the spread replace any of the same name in `checkoutServices`, so this
  // registration uses the link's own `assertCurrent` and token.
  await registerProjectRepository({ fullName: repository }, project, {
    ...checkoutServices,
    assertCurrent,
    github: { repositoryToken: async () => githubToken },
  }).catch((cause) => {
    // Only sync errors are reworded. `GITHUB_SOURCE_CHANGED` gives the message about repository
    // access, every other code the general one, and the original error stays available as `cause`.
    // Errors of other kinds pass through unchanged.
    if (!(cause instanceof GitHubSyncError)) throw cause;
    const message =
      cause.code === 'GITHUB_SOURCE_CHANGED'
        ? 'Could not verify the new GitHub repository. Check repository access and retry.'
        : 'Could not link the GitHub repository to this project. Retry Continue on Cloud.';
    throw new Error(message, { cause });
  });
}

/*
 * Links a project to its GitHub repository in the cloud service. It first reads the checkout's
 * registration data and compares it with the expected repository, then posts it and checks that
 * the answer describes the same project and repository. `assertCurrent` runs between the awaited
 * steps, so that a change of project or account stops the registration.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { sendToCloud } from '../../../../../base/node/cloud-request';
import {
  type CheckoutDevice,
  resolveProjectCheckoutRegistration,
} from '../checkouts/checkout-registration';
import type { GitHubRepositoryTarget } from './created-repository-record';
import { GitHubSyncError } from './sync-github-repository';

interface RepositoryRegistration {
  apiBaseUrl: string;
  getAccessToken: () => Promise<string | null>;
  project: { id: string; name: string; path: string };
  device: CheckoutDevice;
  assertCurrent: () => void;
  resolveGithubToken: (fullName: string) => Promise<string | null>;
}

const REQUEST_TIMEOUT_MS = 15_000;

const notLinked = () =>
  new GitHubSyncError(
    'GITHUB_PROJECT_LINK_FAILED',
    'The GitHub repository exists, but its project link could not be saved. Retry Sync GitHub to finish connecting it.',
    true,
  );

/**
 * Registers a project's repository in the cloud service. Fails if the checkout's `origin` remote points to a different
 * repository.
 */
export async function registerGithubSyncRepository(
  { fullName, id }: GitHubRepositoryTarget,
  options: RepositoryRegistration,
): Promise<void> {
  const { apiBaseUrl, assertCurrent, device, project, resolveGithubToken } = options;
  assertCurrent();
  const { checkout, repository } = await resolveProjectCheckoutRegistration(project.path, {
    ...device,
    requireGithubIdentity: true,
    resolveGithubToken,
  });
  // The id is compared only if the caller knows it. `updateRepositoryRecordInCloud` passes just a
  // name, so there the name alone decides.
  const isSynced =
    repository &&
    isSameRepositoryName(repository.repository_full_name, fullName) &&
    (!id || repository.provider_repository_id === id);
  if (!isSynced) {
    throw new GitHubSyncError(
      'GITHUB_SOURCE_CHANGED',
      'The workspace repository changed before its project could be linked.',
    );
  }
  assertCurrent();
  const accessToken = await options.getAccessToken();
  assertCurrent();
  // A failed request becomes null, and so does an answer that isn't JSON. Both end in the same
  // retryable error below.
  const response = await sendToCloud(apiBaseUrl, '/projects', {
    method: 'POST',
    accessToken,
    redirect: 'error',
    timeoutMs: REQUEST_TIMEOUT_MS,
    body: { name: project.name, checkout, repository },
  }).catch(() => null);
  const registeredProject: unknown = await response?.json().catch(() => null);
  // Runs before the answer is judged, so that a changed project is reported as such and not as a
  // failed link.
  assertCurrent();
  if (!response?.ok || !isRecord(registeredProject)) throw notLinked();
  const { id: registeredId, checkout_binding_id, repository_full_name } = registeredProject;
  // A successful status isn't enough. The request body has no project id, so comparing the
  // returned one reveals whether the service has linked a different project.
  const isLinked =
    registeredId === project.id &&
    checkout_binding_id &&
    typeof repository_full_name === 'string' &&
    isSameRepositoryName(repository_full_name, fullName);
  if (!isLinked) throw notLinked();
}

/*
 * Makes sure that the GitHub App can access a repository before it is deployed.
 * `prepareGithubDeployment` takes an unchecked request, gets an access token and turns errors into
 * a response. `ensureGithubDeploymentInstallation` does the work in between: it asks the cloud
 * service once, opens the installation page if access is missing, and then polls until access is
 * granted, the time is up or the signal aborts.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import { isRepositoryName } from '../../../../../base/common/repository-name';
import type { IpcResult } from '../../../../shared/ipc-result';
import { validateGitHubAppInstallUrl } from '../custody/github/describe-status';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { CANCELLED, sendDeploymentRequest } from './deployment-request';

export interface InstallationOptions {
  apiBaseUrl: string;
  getAccessToken: () => Promise<string | null>;
  /** Opens a page in the user's own browser. */
  openExternal: (url: string) => Promise<void>;
  installationPollIntervalMs?: number;
  installationTimeoutMs?: number;
}

interface Source {
  projectId: string;
  repositoryFullName: string;
}

/**
 * With these defaults, the user has 10 minutes, which allows at most about 200 polls.
 */
const POLL_INTERVAL_MS = 3000;
const INSTALLATION_TIMEOUT_MS = 600_000;

/**
 * Asks the cloud service whether the GitHub App can access the repository, and on which page the user can grant this
 * access.
 */
async function preflightGithubInstallation(
  { projectId, repositoryFullName }: Source,
  accessToken: string,
  apiBaseUrl: string,
  signal?: AbortSignal,
) {
  const answer = await sendDeploymentRequest(apiBaseUrl, '/github/installations/preflight', {
    method: 'POST',
    body: { project_id: projectId, repository_full_name: repositoryFullName },
    accessToken,
    signal,
  });
  const { enabled, installed, install_url } = answer;
  // Anything but a literal `true` counts as off, including a missing field.
  if (enabled !== true) {
    throw new Error('GitHub App integration is not configured on this backend.');
  }
  // The page matters only while the App isn't installed, so a missing or rejected URL does no harm
  // to a repository that already has access.
  return { isInstalled: installed === true, page: validateGitHubAppInstallUrl(install_url) };
}

/**
 * Waits until the GitHub App has access to the repository. If it has none, opens the page on which the user can grant
 * it.
 */
export async function ensureGithubDeploymentInstallation(
  source: Source,
  accessToken: string,
  options: InstallationOptions,
  signal?: AbortSignal,
): Promise<void> {
  const { installationPollIntervalMs = POLL_INTERVAL_MS, openExternal } = options;
  const { installationTimeoutMs = INSTALLATION_TIMEOUT_MS } = options;
  // Runs before the first request, so an invalid name such as `a/b/c` never reaches the cloud
  // service.
  if (!hasText(source.projectId) || !isRepositoryName(source.repositoryFullName)) {
    throw new PublishPreparationError(
      'INVALID_GITHUB_SOURCE',
      'A valid project and GitHub repository are required.',
    );
  }
  // Every poll uses the same access token and signal. An error in any of them ends the waiting
  // instead of being retried.
  const check = () => preflightGithubInstallation(source, accessToken, options.apiBaseUrl, signal);
  let state = await check();
  // Without this, a cancellation during the first check could still open the browser.
  signal?.throwIfAborted();
  if (state.isInstalled) return;
  if (!state.page) {
    throw new PublishPreparationError(
      'GITHUB_APP_INSTALLATION_UNAVAILABLE',
      'GitHub App installation is required, but its setup URL is unavailable.',
    );
  }
  await openExternal(state.page).catch(() => {
    throw new PublishPreparationError(
      'GITHUB_APP_INSTALLATION_OPEN_FAILED',
      'Could not open GitHub App setup in the browser.',
    );
  });
  // The time starts once the page has been opened. `performance.now()` is monotonic, so a change
  // of the system clock can't shorten or extend it.
  const deadline = performance.now() + installationTimeoutMs;
  while (!state.isInstalled && performance.now() < deadline) {
    // Rejects with an `AbortError` as soon as the signal aborts, so canceling doesn't have to wait
    // for the interval to pass.
    await wait(installationPollIntervalMs, undefined, { signal });
    state = await check();
  }
  // The last poll may end after the deadline, and its success still counts.
  if (state.isInstalled) return;
  throw new PublishPreparationError(
    'GITHUB_APP_INSTALLATION_TIMEOUT',
    'GitHub App setup timed out. Click Publish to try again.',
  );
}

/**
 * Handles the window's request to give the GitHub App access to a repository. Never throws, but returns an error
 * response.
 */
export async function prepareGithubDeployment(
  request: unknown,
  options: InstallationOptions,
  signal?: AbortSignal,
): Promise<IpcResult> {
  // A request that isn't a record, or a field that isn't a string, becomes empty text. The
  // validation in `ensureGithubDeploymentInstallation` then handles it like other invalid input.
  const { projectId, repositoryFullName } = isRecord(request) ? request : {};
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
  try {
    const accessToken = await options.getAccessToken();
    if (!accessToken) throw new Error('Sign in before publishing.');
    const source = {
      projectId: textOf(projectId),
      repositoryFullName: textOf(repositoryFullName),
    };
    await ensureGithubDeploymentInstallation(source, accessToken, options, signal);
    return { success: true };
  } catch (error) {
    // Aborting can surface as different errors, so the signal is checked as well as the error's
    // name. Both give the same message, whatever the error said.
    const isCancelled = signal?.aborted || (error as Error | null)?.name === 'AbortError';
    const message = getErrorMessage(error) || 'Could not prepare GitHub for deployment.';
    const code = error instanceof PublishPreparationError ? { code: error.code } : {};
    return { success: false, error: isCancelled ? CANCELLED : message, ...code };
  }
}

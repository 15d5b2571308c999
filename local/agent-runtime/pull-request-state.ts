/*
 * Asks GitHub's REST API for one pull request, without signing in, and turns the reply into an
 * observation. Each expected problem becomes an observation with an error code instead of an
 * exception, so one failed lookup doesn't spoil others that run beside it.
 */
import type {
  TaskPullRequestObservation,
  TaskPullRequestObservationRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { getGitHubAddresses } from '../../base/common/github-addresses';
import { isRepositoryName } from '../../base/common/repository-name';

const { apiUrl: GITHUB_API } = getGitHubAddresses(process.env);

/** Reads the public state of a pull request on GitHub. Private pull requests count as unavailable. */
export async function readGitHubPullRequestState(
  request: TaskPullRequestObservationRequest,
): Promise<TaskPullRequestObservation> {
  // Starts as unavailable with empty fields. Both outcomes copy it, so a failure still carries the
  // request's own fields and the time of the observation.
  const observation: TaskPullRequestObservation = {
    ...request,
    available: false,
    state: '',
    merged: false,
    mergedAt: '',
    mergeCommitSha: '',
    headSha: '',
    url: '',
    title: '',
    observedAt: new Date().toISOString(),
    errorCode: '',
    message: '',
  };
  const failure = (errorCode: string, message: string) => ({ ...observation, errorCode, message });
  // The name becomes part of the URL's path, so it has to be checked before the request is built.
  if (!isRepositoryName(request.repositoryFullName)) {
    return failure('invalid_repository', 'The repository name is invalid.');
  }
  try {
    const base = process.env.VOSTREL_GITHUB_API_URL || GITHUB_API;
    const response = await fetch(
      `${base}/repos/${request.repositoryFullName}/pulls/${request.number}`,
      {
        headers: { Accept: 'application/vnd.github+json' },
        redirect: 'error',
        signal: AbortSignal.timeout(4_000),
      },
    );
    if (!response.ok) {
      // Nobody reads the body of a failed response, so cancelling it frees the connection.
      await response.body?.cancel();
      return response.status === 404
        ? failure('not_found', 'The pull request is private or does not exist.')
        : failure('github_refused', 'GitHub refused to show the pull request.');
    }
    const pullRequest = (await response.json()) as Record<string, unknown>;
    // Missing or null values become empty strings, for example `merged_at` while a pull request is
    // open.
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    return {
      ...observation,
      available: true,
      state: text(pullRequest.state),
      merged: pullRequest.merged === true,
      mergedAt: text(pullRequest.merged_at),
      mergeCommitSha: pullRequest.merged === true ? text(pullRequest.merge_commit_sha) : '',
      headSha: text((pullRequest.head as Record<string, unknown> | undefined)?.sha),
      url: text(pullRequest.html_url),
      title: text(pullRequest.title),
    };
  } catch {
    // Network errors, redirects, the timeout of four seconds and a body that isn't JSON all end
    // here.
    return failure('github_unreachable', 'GitHub could not be reached.');
  }
}

import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../../base/common/is-record';
import { getTextOrNull } from '../../../../../../base/common/non-empty-text';
import { isSameRepositoryName } from '../../../../../../base/common/repository-name';
import type { PullRequestInfo } from '../../../contract/pull-requests';

/** A pull request on GitHub, including its description. */
export interface GitHubPullRequest extends PullRequestInfo {
  body: string;
}

const within = (value: unknown, key: string) => getTextOrNull(isRecord(value) ? value[key] : null);

/** Parses a pull request that comes from `gh` or a repository session. Returns null if the value isn't one. */
export function parseGitHubPullRequest(response: unknown): GitHubPullRequest | null {
  if (!isRecord(response)) return null;
  const { number, url, state, isDraft, headRepository, headRepositoryOwner } = response;
  if (typeof number !== 'number' || typeof url !== 'string' || typeof state !== 'string') {
    return null;
  }
  const owner = within(headRepositoryOwner, 'login');
  const name = within(headRepository, 'name');
  const fullName = within(headRepository, 'nameWithOwner');
  /**
   * Returns an object whose only property is `key`. If the value is empty, returns nothing, so that the property is
   * omitted.
   */
  const text = (key: string, value: unknown) => {
    const nonEmptyValue = getTextOrNull(value);
    return nonEmptyValue && { [key]: nonEmptyValue };
  };
  return {
    number,
    url,
    state,
    body: getTextOrNull(response.body) ?? '',
    ...text('title', response.title),
    ...(typeof isDraft === 'boolean' && { draft: isDraft }),
    ...text('baseBranch', response.baseRefName),
    ...text('headBranch', response.headRefName),
    ...text('headSha', response.headRefOid),
    // Creates the full name from its parts if this version of `gh` doesn't return it.
    ...text('repository', fullName || (owner && name && `${owner}/${name}`)),
    ...text('headOwner', owner),
    headSync: 'unknown',
  };
}

/** Returns the owner and name of the repository to which the pull request belongs. */
export const getRepositoryName = ({ url }: Pick<PullRequestInfo, 'url'>): string =>
  new URL(url).pathname.split('/').slice(1, 3).join('/');

export const getPullRequestUrl = (repository: string, number: number): string =>
  `https://${getGitHubAddresses(process.env).host}/${repository}/pull/${number}`;

/**
 * Replaces the repository name in the pull request with the one that the checkout uses. They differ if the repository
 * was renamed: GitHub accepts the old name, but returns the new one.
 */
export function withRepositoryNameFromCheckout(
  pr: GitHubPullRequest,
  repositoryNameInCheckout: string,
): GitHubPullRequest {
  const currentName = getRepositoryName(pr);
  if (isSameRepositoryName(currentName, repositoryNameInCheckout)) return pr;
  const renamedPr = {
    ...pr,
    url: pr.url.replace(currentName, repositoryNameInCheckout),
    urlAliases: [pr.url],
  };
  const isFromFork = !isSameRepositoryName(pr.repository ?? currentName, currentName);
  if (isFromFork) return renamedPr;
  const [headOwner] = repositoryNameInCheckout.split('/');
  return { ...renamedPr, repository: repositoryNameInCheckout, headOwner };
}

/** Returns the newest pull request in the list that was merged into the base. */
export const findMergedPullRequest = (
  pullRequests: readonly GitHubPullRequest[],
  base: string,
): GitHubPullRequest | undefined =>
  pullRequests.find(({ state, baseBranch }) => state === 'MERGED' && baseBranch === base);

/** Converts a pull request from GitHub to the format that is used for all hosts. */
export function convertGitHubPullRequest(
  { body: _, ...pr }: GitHubPullRequest,
  repository: string,
): PullRequestInfo {
  const own = pr.repository ?? repository;
  return { ...pr, repository: own, headOwner: pr.headOwner ?? own.split('/')[0] };
}

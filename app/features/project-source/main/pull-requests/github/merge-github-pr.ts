import { isCommitId } from '../../../../../../base/common/commit-id';
import { isSameRepositoryName } from '../../../../../../base/common/repository-name';
import type { IpcResult } from '../../../../../shared/ipc-result';
import type { PullRequestInfo } from '../../../contract/pull-requests';
import { recordBranchToPull } from '../../merged-work/pending-updates';
import { NEW_COMMITS, type PullRequestToMerge } from '../../workspace/observation/pull-requests';
import type { GitHubHost } from './github-host';
import { convertGitHubPullRequest, getPullRequestUrl } from './github-pull-request';

/** Returns why the pull request can't be merged, or null if nothing is known to prevent it. */
export function findMergeObstacle(
  { headSha, number, url }: PullRequestInfo,
  repository: string,
): string | null {
  if (!isSameRepositoryName(url, getPullRequestUrl(repository, number))) {
    return `The PR does not belong to the current repository. Merge it at ${url}.`;
  }
  return isCommitId(headSha) ? null : 'The PR head could not be verified.';
}

/** Merges the pull request, unless it has newer commits than the user has seen. Returns its new state. */
export async function mergeGitHubPr(
  host: GitHubHost,
  { number, method, expectedHead }: PullRequestToMerge,
): Promise<IpcResult<{ pr?: PullRequestInfo; message: string }>> {
  const { repository } = host;
  const currentPr = await host.view(number);
  if (!currentPr) throw new Error('Could not read PR merge state from gh.');
  const obstacle = findMergeObstacle(currentPr, repository);
  if (obstacle) throw new Error(obstacle);
  const { headSha = '', state } = currentPr;
  let mergeError: unknown;
  if (state !== 'MERGED') {
    if (expectedHead && headSha !== expectedHead) throw new Error(NEW_COMMITS);
    await recordBranchToPull(host.root, currentPr.baseBranch ?? '');
    await host.merge(number, method, headSha).catch((error) => {
      mergeError = error;
    });
  }
  // Reads the pull request again. It may still be waiting for checks or reviews, or may have been merged although the
  // response was lost.
  const updatedPr = await host.view(number).catch(() => null);
  const isMerged = updatedPr?.state === 'MERGED';
  if (mergeError && !isMerged) throw mergeError;
  return {
    success: true,
    ...(updatedPr && { pr: convertGitHubPullRequest(updatedPr, repository) }),
    message: isMerged ? `Merged PR #${number}.` : `Submitted PR #${number} for merging.`,
  };
}

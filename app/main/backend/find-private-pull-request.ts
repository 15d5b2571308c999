import { homedir } from 'node:os';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { isRecord } from '../../../base/common/is-record';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import type { GitHubCommands } from '../../features/project-source/main/custody/github/github-commands';
import { readGithubApi } from '../../features/project-source/main/custody/github/read-github-api';
import type { TaskPullRequestObservationRecord } from '../../shared/background-task';

/**
 * Looks up a pull request with the user's GitHub account, if an anonymous request didn't find it. If this fails too,
 * returns `anonymousResult` unchanged.
 */
export async function findPrivatePullRequest(
  publicLookupResult: TaskPullRequestObservationRecord,
  githubCommands: Pick<GitHubCommands, 'githubCommandEnvironment'>,
): Promise<TaskPullRequestObservationRecord> {
  if (publicLookupResult.available || publicLookupResult.errorCode !== 'not_found')
    return publicLookupResult;
  const { repositoryFullName, number } = publicLookupResult;
  try {
    const address = `https://${getGitHubAddresses(process.env).host}/${repositoryFullName}`;
    const env = await githubCommands.githubCommandEnvironment([address], { purpose: 'read' });
    const path = `repos/${repositoryFullName}/pulls/${number}`;
    const pullRequest = await readGithubApi(path, homedir(), { env });
    if (!isRecord(pullRequest) || pullRequest.number !== number) return publicLookupResult;
    const merged = pullRequest.merged === true;
    return {
      ...publicLookupResult,
      available: true,
      state: nonEmptyText(pullRequest.state),
      merged,
      mergedAt: nonEmptyText(pullRequest.merged_at),
      mergeCommitSha: merged ? nonEmptyText(pullRequest.merge_commit_sha) : null,
      headSha: isRecord(pullRequest.head) ? nonEmptyText(pullRequest.head.sha) : null,
      url: nonEmptyText(pullRequest.html_url),
      title: nonEmptyText(pullRequest.title),
      errorCode: null,
      message: null,
    };
  } catch {
    return publicLookupResult;
  }
}

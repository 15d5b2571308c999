/*
 * Turns a "not found" record from an anonymous lookup into a full one by asking the GitHub API
 * again with the user's credentials. The repository address selects the environment for the
 * request, and the answer is checked before its fields replace those of the record. Every other
 * path returns the record that was passed in, so callers don't need to handle errors.
 */
import { homedir } from 'node:os';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import type { GitHubCommands } from '../../features/project-source/main/custody/github/github-commands';
import { readGithubApi } from '../../features/project-source/main/custody/github/read-github-api';
import type { TaskPullRequestObservationRecord } from '../../shared/background-task';

/**
 * Looks up a pull request with the user's GitHub account, if an anonymous request didn't find it. If this fails too,
 * returns `anonymousResult` unchanged.
 */
export async function retryFailedPullRequestLookup(
  anonymousResult: TaskPullRequestObservationRecord,
  githubCommands: Pick<GitHubCommands, 'githubCommandEnvironment'>,
): Promise<TaskPullRequestObservationRecord> {
  // GitHub also answers "not found" for private repositories, so only this error can change with
  // an account.
  if (anonymousResult.available || anonymousResult.errorCode !== 'not_found')
    return anonymousResult;
  const { repositoryFullName, number } = anonymousResult;
  try {
    const address = `https://${getGitHubAddresses(process.env).host}/${repositoryFullName}`;
    const env = await githubCommands.githubCommandEnvironment([address], { purpose: 'read' });
    const path = `repos/${repositoryFullName}/pulls/${number}`;
    const pullRequest = await readGithubApi(path, homedir(), { env });
    // An answer such as `{}` has no matching number and counts as a failed lookup.
    if (!isRecord(pullRequest) || pullRequest.number !== number) return anonymousResult;
    const merged = pullRequest.merged === true;
    // The spread comes first, so the task's fields and `observedAt` keep their values. GitHub can
    // also report a merge commit for an unmerged pull request, so that hash is kept only if
    // `merged` is true.
    return {
      ...anonymousResult,
      available: true,
      state: getTextOrNull(pullRequest.state),
      merged,
      mergedAt: getTextOrNull(pullRequest.merged_at),
      mergeCommitSha: merged ? getTextOrNull(pullRequest.merge_commit_sha) : null,
      headSha: isRecord(pullRequest.head) ? getTextOrNull(pullRequest.head.sha) : null,
      url: getTextOrNull(pullRequest.html_url),
      title: getTextOrNull(pullRequest.title),
      errorCode: null,
      message: null,
    };
  } catch {
    return anonymousResult;
  }
}

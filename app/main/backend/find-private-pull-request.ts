import { homedir } from 'node:os';
import { githubAddresses } from '../../../base/common/github-addresses';
import { isRecord } from '../../../base/common/is-record';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import type { GitHubCommands } from '../../features/project-source/main/custody/github/github-commands';
import { readGithubApi } from '../../features/project-source/main/custody/github/read-github-api';
import type { TaskPullRequestObservationRecord } from '../../shared/background-task';

/**
 * Looks up a pull request with the user's GitHub account if it wasn't found without one. If this fails too, returns the
 * first result unchanged.
 */
export async function findPrivatePullRequest(
  publicResult: TaskPullRequestObservationRecord,
  githubCommands: Pick<GitHubCommands, 'githubCommandEnvironment'>,
): Promise<TaskPullRequestObservationRecord> {
  if (publicResult.available || publicResult.errorCode !== 'not_found') return publicResult;
  const { repositoryFullName, number } = publicResult;
  try {
    const address = `https://${githubAddresses(process.env).host}/${repositoryFullName}`;
    const env = await githubCommands.githubCommandEnvironment([address], { purpose: 'read' });
    const path = `repos/${repositoryFullName}/pulls/${number}`;
    const found = await readGithubApi(path, homedir(), { env });
    if (!isRecord(found) || found.number !== number) return publicResult;
    const merged = found.merged === true;
    return {
      ...publicResult,
      available: true,
      state: nonEmptyText(found.state),
      merged,
      mergedAt: nonEmptyText(found.merged_at),
      mergeCommitSha: merged ? nonEmptyText(found.merge_commit_sha) : null,
      headSha: isRecord(found.head) ? nonEmptyText(found.head.sha) : null,
      url: nonEmptyText(found.html_url),
      title: nonEmptyText(found.title),
      errorCode: null,
      message: null,
    };
  } catch {
    return publicResult;
  }
}

/*
 * Looks a pull request up again through the GitHub API after an earlier observation ended in
 * `not_found`, using the environment that the GitHub commands supply. A usable answer overwrites
 * the fields of the earlier record; a failed or unusable one returns that record unchanged, so a
 * failed lookup never throws to the caller.
 */
import { homedir } from 'node:os';
import { githubAddresses } from '../../../base/common/github-addresses';
import { isRecord } from '../../../base/common/is-record';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import type { GitHubCommands } from '../../features/project-source/main/custody/github/github-commands';
import { readGithubApi } from '../../features/project-source/main/custody/github/read-github-api';
import type { TaskPullRequestObservationRecord } from '../../shared/background-task';

/** As GitHub shows it to the user, for what not everybody may see; without access it stays as it was seen. */
export async function observePrivatePullRequest(
  seen: TaskPullRequestObservationRecord,
  commands: Pick<GitHubCommands, 'githubCommandEnvironment'>,
): Promise<TaskPullRequestObservationRecord> {
  // GitHub also answers "not found" for a private repository that the caller may not see, so this
  // one error deserves a second look.
  if (seen.available || seen.errorCode !== 'not_found') return seen;
  const { repositoryFullName, number } = seen;
  try {
    const address = `https://${githubAddresses(process.env).host}/${repositoryFullName}`;
    const env = await commands.githubCommandEnvironment([address], { purpose: 'read' });
    const path = `repos/${repositoryFullName}/pulls/${number}`;
    const found = await readGithubApi(path, homedir(), { env });
    // An answer that isn't an object, or that carries another number, counts as a failed lookup.
    if (!isRecord(found) || found.number !== number) return seen;
    const merged = found.merged === true;
    // GitHub can also report a merge commit for a pull request that isn't merged, so the SHA is
    // kept only if `merged` is true.
    return {
      ...seen,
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
    return seen;
  }
}

import type { TaskPullRequestObservationQuery } from '../../../shared/background-task';
import type { Task } from './task';

/**
 * Lists the tasks' pull requests on GitHub. Those in Vostrel Git are left out, because the cloud service already knows
 * their state.
 */
export function taskPullRequestReferences(
  tasks: readonly Task[],
): TaskPullRequestObservationQuery[] {
  const queriesByKey = new Map<string, TaskPullRequestObservationQuery>();
  for (const { id: taskId, version: taskVersion, implementationRefs } of tasks) {
    for (const reference of implementationRefs) {
      const repositoryFullName = reference.repositoryFullName.trim();
      const { number } = reference;
      const isOnGitHub = reference.provider === 'github' && repositoryFullName && number !== 0;
      if (!isOnGitHub) continue;

      const key = `${taskId}:${repositoryFullName.toLowerCase()}:${number}`;
      if (queriesByKey.has(key)) continue;
      queriesByKey.set(key, { taskId, taskVersion, repositoryFullName, number });
    }
  }
  return [...queriesByKey.values()];
}

/**
 * Returns a key that only changes if the tasks or their pull requests do, so that the same state isn't checked twice.
 */
export const getPullRequestsFingerprint = (
  references: readonly TaskPullRequestObservationQuery[],
): string =>
  JSON.stringify(
    references.map(({ taskId, taskVersion, repositoryFullName, number }) => [
      taskId,
      taskVersion,
      repositoryFullName.toLowerCase(),
      number,
    ]),
  );

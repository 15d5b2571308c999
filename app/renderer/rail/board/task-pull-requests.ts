import type { TaskPullRequestObservationQuery } from '../../../shared/background-task';
import type { Task } from './task';

/**
 * Returns the pull requests whose state this computer should report: those on GitHub. The cloud service itself knows
 * the state of pull requests in Vostrel Git.
 */
export function taskPullRequestReferences(
  tasks: readonly Task[],
): TaskPullRequestObservationQuery[] {
  const queriesByKey = new Map<string, TaskPullRequestObservationQuery>();
  for (const { id, version, implementationRefs } of tasks) {
    for (const { provider, repositoryFullName, number } of implementationRefs) {
      const repository = repositoryFullName.trim();
      const key = `${id}:${repository.toLowerCase()}:${number}`;
      if (provider !== 'github' || !repository || number === 0 || queriesByKey.has(key)) continue;
      queriesByKey.set(key, {
        taskId: id,
        taskVersion: version,
        repositoryFullName: repository,
        number,
      });
    }
  }
  return [...queriesByKey.values()];
}

/** Returns a key that is the same for the same tasks and pull requests, so that they aren't checked twice. */
export const getPullRequestsKey = (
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

import type { TaskPullRequestObservationQuery } from '../../../shared/background-task';
import type { Task } from './task';

/** The pull requests on GitHub that this computer is to look at; the service knows its own. */
export function taskPullRequestReferences(
  tasks: readonly Task[],
): TaskPullRequestObservationQuery[] {
  const found = new Map<string, TaskPullRequestObservationQuery>();
  for (const { id, version, implementationRefs } of tasks) {
    for (const { provider, repositoryFullName, number } of implementationRefs) {
      const repository = repositoryFullName.trim();
      const key = `${id}:${repository.toLowerCase()}:${number}`;
      if (provider !== 'github' || !repository || number === 0 || found.has(key)) continue;
      found.set(key, { taskId: id, taskVersion: version, repositoryFullName: repository, number });
    }
  }
  return [...found.values()];
}

/** Two sets with the same key need not be looked at twice. */
export const keyOfReferences = (references: readonly TaskPullRequestObservationQuery[]): string =>
  JSON.stringify(
    references.map(({ taskId, taskVersion, repositoryFullName, number }) => [
      taskId,
      taskVersion,
      repositoryFullName.toLowerCase(),
      number,
    ]),
  );

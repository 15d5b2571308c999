import { z } from 'zod';
import { optional } from '../request-fields';
import type { CloudContext } from '../service-module';
import type { TaskBoard } from './task-board';
import type { Task, TaskStatus, TaskStore } from './task-store';

const text = optional(z.string().max(4096));

export const observations = z
  .array(
    z.object({
      task_id: z.string(),
      task_version: z.number(),
      repository_full_name: z.string(),
      number: z.number().int(),
      available: z.boolean(),
      state: text,
      merged: z.boolean(),
      url: text,
      title: text,
    }),
  )
  .max(2000);

type Observation = z.output<typeof observations>[number];

interface Reconciled {
  observation: Observation;
  outcome: 'moved' | 'updated' | 'unchanged' | 'unavailable' | 'task_changed' | 'not_linked';
  from?: TaskStatus;
  task?: Task;
}

function stateIn({ available, state, merged }: Observation) {
  if (!available) return null;
  if (merged) return 'merged';
  return state === 'open' || state === 'closed' ? state : null;
}

/**
 * Updates tasks after the state of their pull requests on GitHub has changed. The applications of the project's members
 * report these states.
 */
export function createTaskUpdaterForPullRequests(
  { database }: Pick<CloudContext, 'database'>,
  store: TaskStore,
  board: TaskBoard,
) {
  function reconcile(observation: Observation, taskBefore: Task | null): Reconciled {
    const { task_id, repository_full_name, number, url, title } = observation;
    const link = store
      .linksTo('github', repository_full_name, number)
      .find((candidate) => candidate.task_id === task_id);
    if (!taskBefore || !link) return { observation, outcome: 'not_linked' };
    if (taskBefore.version !== observation.task_version) {
      return { observation, outcome: 'task_changed', task: taskBefore };
    }
    const state = stateIn(observation);
    if (!state) return { observation, outcome: 'unavailable' };

    const from = store.read(task_id)?.status;
    const task = board.take(link, { state, url, title });
    if (!task) return { observation, outcome: 'unchanged' };
    return { observation, outcome: task.status === from ? 'updated' : 'moved', from, task };
  }

  function reconcileAll(projectId: string, reported: Observation[]): Reconciled[] {
    // Reads all tasks before changing any of them. Otherwise, if the report contains two pull requests of the same
    // task, the update for the first one would change the task's version, and the second one would be ignored.
    const tasksBefore = new Map<string, Task | null>();
    for (const { task_id } of reported) {
      tasksBefore.set(task_id, store.inProject(task_id, projectId));
    }
    return reported.map((observation) =>
      reconcile(observation, tasksBefore.get(observation.task_id) ?? null),
    );
  }

  return (projectId: string, reported: Observation[]) => {
    const results: Reconciled[] = database.transaction(() => reconcileAll(projectId, reported))();
    const changed = results.filter(({ outcome }) => outcome === 'moved' || outcome === 'updated');
    for (const { task, outcome } of changed) {
      if (task) board.tell(task, outcome === 'moved' ? 'moved' : 'updated');
    }
    return {
      committed: changed.length > 0,
      results: results.map(({ observation, outcome, from, task }) => {
        // Reads the task again, because the update for another pull request in the same report may have changed the
        // task.
        const latest = task && store.read(task.id);
        return {
          task_id: observation.task_id,
          outcome,
          repository_full_name: observation.repository_full_name,
          number: observation.number,
          from_status: from ?? null,
          to_status: outcome === 'moved' ? task?.status : null,
          current_version: latest?.version ?? null,
          task: latest ? board.describe(latest) : null,
          message: null,
        };
      }),
    };
  };
}

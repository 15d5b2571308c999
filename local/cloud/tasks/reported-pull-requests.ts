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
export function createPullRequestReportHandler(
  { database }: Pick<CloudContext, 'database'>,
  store: TaskStore,
  board: TaskBoard,
) {
  function reconcile(projectId: string, seen: Observation[]): Reconciled[] {
    // Reads the versions of all tasks first. A report may contain several pull requests of the same task, and the first
    // one may change the task's version.
    const versionsBefore = new Map(
      seen.map(({ task_id }) => [task_id, store.inProject(task_id, projectId)] as const),
    );
    return seen.map((observation) => {
      const { task_id, repository_full_name, number, url, title } = observation;
      const knownVersion = versionsBefore.get(task_id);
      const link = store
        .linksTo('github', repository_full_name, number)
        .find((candidate) => candidate.task_id === task_id);
      if (!knownVersion || !link) return { observation, outcome: 'not_linked' };
      if (knownVersion.version !== observation.task_version) {
        return { observation, outcome: 'task_changed', task: knownVersion };
      }
      const state = stateIn(observation);
      if (!state) return { observation, outcome: 'unavailable' };
      const from = store.read(task_id)?.status;
      const task = board.take(link, { state, url, title });
      if (!task) return { observation, outcome: 'unchanged' };
      return { observation, outcome: task.status === from ? 'updated' : 'moved', from, task };
    });
  }

  return (projectId: string, seen: Observation[]) => {
    const results: Reconciled[] = database.transaction(() => reconcile(projectId, seen))();
    const changed = results.filter(({ outcome }) => outcome === 'moved' || outcome === 'updated');
    for (const { task, outcome } of changed) {
      if (task) board.tell(task, outcome === 'moved' ? 'moved' : 'updated');
    }
    return {
      committed: changed.length > 0,
      results: results.map(({ observation, outcome, from, task }) => {
        // Another pull request in the same report may have changed the task again.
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

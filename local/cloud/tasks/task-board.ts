import type { ProjectStore } from '../projects/project-store';
import { type CloudContext, CloudError } from '../service-module';
import { getTaskStatusForPullRequest, type PullRequestState } from './pull-request-moves';
import { createTaskRecord } from './task-record';
import type { LinkedPullRequest, Task, TaskStore } from './task-store';

const MOST_SHOWN = 200;

export interface PullRequestDetails {
  state: PullRequestState;
  url: string | null;
  title: string | null;
}

/** What has happened to a task. The project's members are notified of it. */
type Activity = 'created' | 'updated' | 'moved' | 'archived' | 'linked';

/** Changes tasks, and notifies every member of the project after a change was stored. */
export function createTaskBoard(
  { database, publish }: Pick<CloudContext, 'database' | 'publish'>,
  projects: Pick<ProjectStore, 'members'>,
  store: TaskStore,
) {
  const describe = (task: Task) => createTaskRecord(task, store.pullRequestsOf(task.id));

  function tell(task: Task, activity: Activity): void {
    for (const { account_id } of projects.members(task.project_id)) {
      publish(`chat:user:${account_id}`, {
        type: 'tasks_changed',
        project_id: task.project_id,
        task_id: task.id,
        task_version: task.version,
        activity_type: activity,
        status: task.status,
      });
    }
  }

  /** Returns a task. Throws an error if it has changed since the version that the caller knows. */
  function current(projectId: string, taskId: string, expectedVersion: number): Task {
    const task = store.inProject(taskId, projectId);
    if (!task) throw new CloudError(404, 'task_not_found', 'Task not found.');
    if (task.version === expectedVersion) return task;
    throw new CloudError(409, 'task_changed', 'This task has changed. Check it, then try again.');
  }

  /** Updates the linked pull request and, if necessary, the task's status. Returns the task if it has changed. */
  function take(link: LinkedPullRequest, { state, url, title }: PullRequestDetails): Task | null {
    const task = store.read(link.task_id);
    if (!task) return null;
    const status = getTaskStatusForPullRequest(state, link.moved_for);
    const isSame = link.state === state && link.url === url && link.title === title;
    if (isSame && !status) return null;
    store.notePullRequest({
      ...link,
      state,
      url,
      title,
      moved_for: status ? state : link.moved_for,
    });
    return store.change(task, status ? { status } : {});
  }

  return {
    describe,
    tell,
    current,
    take,

    list(projectId: string) {
      const links = store.pullRequestsIn(projectId);
      return store.shown(projectId, MOST_SHOWN).map((task) =>
        createTaskRecord(
          task,
          links.filter(({ task_id }) => task_id === task.id),
        ),
      );
    },

    /** Runs a change in one transaction, and then notifies the project's members. */
    commit(activity: Activity, change: () => Task) {
      const task: Task = database.transaction(change)();
      tell(task, activity);
      return describe(task);
    },
  };
}

export type TaskBoard = ReturnType<typeof createTaskBoard>;

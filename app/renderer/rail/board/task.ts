/** The columns of the board, from left to right. */
export const TASK_STATUSES = ['backlog', 'in_progress', 'review', 'done'] as const;

export type TaskStatus = (typeof TASK_STATUSES)[number];

/** A pull request that implements the task. */
export interface TaskImplementationRef {
  provider: string;
  repositoryFullName: string;
  number: number;
  url: string | null;
  title: string | null;
  state: string | null;
  merged: boolean;
}

export interface Task {
  id: string;
  projectId: string;
  sequence: number;
  /** A short ID for cards, such as “T-1”. */
  displayId: string;
  title: string;
  description: string | null;
  acceptanceCriteria: readonly string[];
  status: TaskStatus;
  /** The sort key that determines the task's place on the board. */
  position: string;
  /** Sent with each change, so that the service can refuse changes to an outdated version of the task. */
  version: number;
  implementationRefs: readonly TaskImplementationRef[];
  updatedAt: string;
}

export interface TaskPatch {
  title: string;
  description: string | null;
}

export type TasksByStatus = Record<TaskStatus, readonly Task[]>;

const { compare } = new Intl.Collator();

export const sortTasksByPosition = (tasks: readonly Task[]): readonly Task[] =>
  tasks.toSorted((a, b) => compare(a.position, b.position));

export const byStatus = (tasks: readonly Task[]): TasksByStatus => {
  const withStatus = (status: TaskStatus) => tasks.filter((task) => task.status === status);
  return {
    backlog: withStatus('backlog'),
    in_progress: withStatus('in_progress'),
    review: withStatus('review'),
    done: withStatus('done'),
  };
};

/**
 * Sorts the tasks that were just loaded. Reuses the known object of each unchanged task, so that its card doesn't
 * render again.
 */
export const reuseUnchangedTasks = (
  knownTasks: readonly Task[],
  loadedTasks: readonly Task[],
): readonly Task[] => {
  const knownTasksById = new Map(knownTasks.map((task) => [task.id, task]));
  return sortTasksByPosition(
    loadedTasks.map((task) => {
      const knownTask = knownTasksById.get(task.id);
      return knownTask && knownTask.version >= task.version ? knownTask : task;
    }),
  );
};

/** Replaces tasks on the board with their changed versions, and sorts them. */
export const replaceChangedTasks = (
  tasks: readonly Task[],
  changedTasks: readonly Task[],
): readonly Task[] => {
  const changedById = new Map(changedTasks.map((task) => [task.id, task]));
  return sortTasksByPosition(tasks.map((task) => changedById.get(task.id) ?? task));
};

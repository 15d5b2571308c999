/** The columns of the board, in their order. */
export const TASK_STATUSES = ['backlog', 'in_progress', 'review', 'done'] as const;

export type TaskStatus = (typeof TASK_STATUSES)[number];

/** A pull request that does the task's work. */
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
  /** Short, for cards. */
  displayId: string;
  title: string;
  description: string | null;
  acceptanceCriteria: readonly string[];
  status: TaskStatus;
  /** Sorts the board. */
  position: string;
  /** Each change names the version that it was made for. */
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

export const inOrder = (tasks: readonly Task[]): readonly Task[] =>
  tasks.toSorted((one, other) => compare(one.position, other.position));

export const byStatus = (tasks: readonly Task[]): TasksByStatus => {
  const of = (status: TaskStatus) => tasks.filter((task) => task.status === status);
  return {
    backlog: of('backlog'),
    in_progress: of('in_progress'),
    review: of('review'),
    done: of('done'),
  };
};

/** What was listed, without taking back what is known to be newer; unchanged tasks stay the same objects. */
export const takeListed = (known: readonly Task[], listed: readonly Task[]): readonly Task[] => {
  const before = new Map(known.map((task) => [task.id, task]));
  return inOrder(
    listed.map((task) => {
      const own = before.get(task.id);
      return own && own.version >= task.version ? own : task;
    }),
  );
};

/** Puts newer versions in the place of tasks that are there. */
export const replaceTasks = (tasks: readonly Task[], changed: readonly Task[]): readonly Task[] => {
  const newer = new Map(changed.map((task) => [task.id, task]));
  return inOrder(tasks.map((task) => newer.get(task.id) ?? task));
};

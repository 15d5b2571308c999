import type { BackgroundTaskSummary } from '../../../shared/background-task';

export interface LogChunk {
  fromStderr: boolean;
  text: string;
  observedOutputSize: number;
}

/** A command that the chat's agent has left running, with the state that the panel needs. */
export interface BackgroundTaskEntry {
  summary: BackgroundTaskSummary;
  /** Whether the panel shows the task's output, which requires a subscription to it. */
  expanded: boolean;
  /** Whether a request to stop the task is in progress. */
  stopping: boolean;
  /** The output that isn't in `summary.output` yet, because it arrived after `summary` was loaded. */
  logChunks: readonly LogChunk[];
}

/** The background tasks of a chat, by task ID. */
export type BackgroundTasks = ReadonlyMap<string, BackgroundTaskEntry>;

export type BackgroundTaskAction =
  | { type: 'left' | 'finished-cleared' }
  | { type: 'listed'; tasks: readonly BackgroundTaskSummary[] }
  /**
   * This event is sent after reconnecting to the agent runtime. Any task that is in `ranBefore` but no longer in
   * `tasks` has ended in the meantime.
   */
  | {
      type: 'listed-anew';
      tasks: readonly BackgroundTaskSummary[];
      ranBefore: readonly string[];
      /** The current time in ISO 8601 format. */
      now: string;
    }
  | { type: 'told'; task: BackgroundTaskSummary }
  | { type: 'caught-up'; task: BackgroundTaskSummary }
  | { type: 'printed'; taskId: string; chunks: readonly LogChunk[] }
  | { type: 'marked'; taskId: string; mark: Partial<Pick<BackgroundTaskEntry, Mark>> };

type Mark = 'expanded' | 'stopping';

export const MAX_LOG_CHUNKS = 256;
/** The maximum length of a log in characters. The browser would need seconds to show many megabytes of text. */
export const MAX_LOG_LENGTH = 256 * 1024;

export const isRunningTask = ({ summary }: BackgroundTaskEntry): boolean =>
  summary.status === 'running';

const newEntry = (summary: BackgroundTaskSummary): BackgroundTaskEntry => ({
  summary,
  expanded: false,
  stopping: false,
  logChunks: [],
});

function lastChunks(chunks: readonly LogChunk[]): readonly LogChunk[] {
  let firstIndex = chunks.length;
  let count = 0;
  let length = 0;
  while (firstIndex > 0 && count < MAX_LOG_CHUNKS && length < MAX_LOG_LENGTH) {
    firstIndex--;
    count++;
    length += chunks[firstIndex]?.text.length ?? 0;
  }
  return firstIndex === 0 ? chunks : chunks.slice(firstIndex);
}

function withSummary(
  tasks: BackgroundTasks,
  summary: BackgroundTaskSummary,
  logChunks: readonly LogChunk[] = [],
): BackgroundTasks {
  const knownTask = tasks.get(summary.taskId);
  return new Map(tasks).set(summary.taskId, {
    summary,
    expanded: knownTask?.expanded ?? false,
    stopping: summary.status === 'running' && (knownTask?.stopping ?? false),
    logChunks,
  });
}

function addUnknown(
  tasks: BackgroundTasks,
  listedTasks: readonly BackgroundTaskSummary[],
): BackgroundTasks {
  const unknownTasks = listedTasks.filter(({ taskId }) => !tasks.has(taskId));
  return unknownTasks.length === 0
    ? tasks
    : new Map([...tasks, ...unknownTasks.map((task) => [task.taskId, newEntry(task)] as const)]);
}

/** Updates the tasks that ran before the connection to the agent runtime was lost, and adds new ones. */
function updateAfterReconnection(
  tasks: BackgroundTasks,
  { tasks: listedTasks, ranBefore, now }: Extract<BackgroundTaskAction, { type: 'listed-anew' }>,
): BackgroundTasks {
  const listedById = new Map(listedTasks.map((task) => [task.taskId, task]));
  let updatedTasks = tasks;
  for (const taskId of ranBefore) {
    const task = updatedTasks.get(taskId);
    if (!task || !isRunningTask(task)) continue;
    const newSummary = listedById.get(taskId);
    if (newSummary) {
      updatedTasks = withSummary(updatedTasks, newSummary);
    } else {
      // The agent runtime has restarted, which has stopped the task.
      const summary = { ...task.summary, status: 'killed', endedAt: now };
      updatedTasks = new Map(updatedTasks).set(taskId, { ...task, summary, stopping: false });
    }
  }
  // Adds only running tasks. A finished one may be missing from the panel, because the user has already removed it.
  const runningTasks = listedTasks.filter(({ status }) => status === 'running');
  return addUnknown(updatedTasks, runningTasks);
}

/** Applies an action to a chat's background tasks, and returns the new tasks. */
export function reduceBackgroundTasks(
  tasks: BackgroundTasks,
  action: BackgroundTaskAction,
): BackgroundTasks {
  switch (action.type) {
    case 'left':
      return new Map();
    case 'finished-cleared': {
      const running = [...tasks].filter(([_taskId, task]) => isRunningTask(task));
      return running.length === tasks.size ? tasks : new Map(running);
    }
    case 'listed':
      return addUnknown(tasks, action.tasks);
    case 'listed-anew':
      return updateAfterReconnection(tasks, action);
    case 'told':
      return withSummary(tasks, action.task);
    case 'caught-up': {
      const entry = tasks.get(action.task.taskId);
      if (!entry || !isRunningTask(entry)) return tasks;
      const { observedOutputSize } = action.task;
      return withSummary(
        tasks,
        action.task,
        entry.logChunks.filter((chunk) => chunk.observedOutputSize > observedOutputSize),
      );
    }
    case 'printed': {
      const entry = tasks.get(action.taskId);
      const newChunks = action.chunks.filter(
        (chunk) => chunk.observedOutputSize > (entry?.summary.observedOutputSize ?? 0),
      );
      if (!entry || newChunks.length === 0) return tasks;
      const logChunks = lastChunks([...entry.logChunks, ...newChunks]);
      return new Map(tasks).set(action.taskId, { ...entry, logChunks });
    }
    case 'marked': {
      const entry = tasks.get(action.taskId);
      return entry ? new Map(tasks).set(action.taskId, { ...entry, ...action.mark }) : tasks;
    }
  }
}

export const sortByStartTime = (tasks: BackgroundTasks): BackgroundTaskEntry[] =>
  [...tasks.values()].sort((a, b) => a.summary.startedAt.localeCompare(b.summary.startedAt));

/** Returns the end of a task's output, limited to the length that the panel keeps. */
export const getTaskLog = ({ summary, logChunks }: BackgroundTaskEntry): string =>
  (summary.output + logChunks.map(({ text }) => text).join('')).slice(-MAX_LOG_LENGTH);

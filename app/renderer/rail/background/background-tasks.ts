import type { BackgroundTaskSummary } from '../../../shared/background-task';

export interface LogChunk {
  fromStderr: boolean;
  text: string;
  observedOutputSize: number;
}

/** A command that the chat's agent left running, as the panel shows it. */
export interface BackgroundTaskEntry {
  summary: BackgroundTaskSummary;
  /** Its output is subscribed and shown. */
  expanded: boolean;
  /** A stop request is under way. */
  stopping: boolean;
  /** What came since the summary, whose output holds everything before. */
  logChunks: readonly LogChunk[];
}

/** By task. */
export type BackgroundTasks = ReadonlyMap<string, BackgroundTaskEntry>;

export type BackgroundTaskAction =
  | { type: 'left' | 'finished-cleared' }
  | { type: 'listed'; tasks: readonly BackgroundTaskSummary[] }
  /** The agent runtime was away. What ran before, and is unknown to it now, has ended with it. */
  | {
      type: 'listed-anew';
      tasks: readonly BackgroundTaskSummary[];
      ranBefore: readonly string[];
      /** ISO 8601. */
      now: string;
    }
  | { type: 'told'; task: BackgroundTaskSummary }
  /** What a command had printed when its output was subscribed. */
  | { type: 'caught-up'; task: BackgroundTaskSummary }
  | { type: 'printed'; taskId: string; chunks: readonly LogChunk[] }
  | { type: 'marked'; taskId: string; mark: Partial<Pick<BackgroundTaskEntry, Mark>> };

type Mark = 'expanded' | 'stopping';

export const KEPT_CHUNKS = 256;
/** In characters; the browser needs seconds for a text of many megabytes. */
export const KEPT_LOG = 256 * 1024;

export const isRunningTask = ({ summary }: BackgroundTaskEntry): boolean =>
  summary.status === 'running';

const newEntry = (summary: BackgroundTaskSummary): BackgroundTaskEntry => ({
  summary,
  expanded: false,
  stopping: false,
  logChunks: [],
});

function lastChunks(chunks: readonly LogChunk[]): readonly LogChunk[] {
  let first = chunks.length;
  let length = 0;
  while (first > 0 && chunks.length - first < KEPT_CHUNKS && length < KEPT_LOG) {
    length += chunks[--first]?.text.length ?? 0;
  }
  return first === 0 ? chunks : chunks.slice(first);
}

function withSummary(
  tasks: BackgroundTasks,
  summary: BackgroundTaskSummary,
  logChunks: readonly LogChunk[] = [],
): BackgroundTasks {
  const known = tasks.get(summary.taskId);
  return new Map(tasks).set(summary.taskId, {
    summary,
    expanded: known?.expanded ?? false,
    stopping: summary.status === 'running' && (known?.stopping ?? false),
    logChunks,
  });
}

function addUnknown(
  tasks: BackgroundTasks,
  listed: readonly BackgroundTaskSummary[],
): BackgroundTasks {
  const unknown = listed.filter(({ taskId }) => !tasks.has(taskId));
  return unknown.length === 0
    ? tasks
    : new Map([...tasks, ...unknown.map((task) => [task.taskId, newEntry(task)] as const)]);
}

/** What the panel knows of a chat's commands after something has happened to them. */
export function reduceBackgroundTasks(
  tasks: BackgroundTasks,
  action: BackgroundTaskAction,
): BackgroundTasks {
  switch (action.type) {
    case 'left':
      return new Map();
    case 'finished-cleared': {
      const running = [...tasks].filter(([, entry]) => isRunningTask(entry));
      return running.length === tasks.size ? tasks : new Map(running);
    }
    case 'listed':
      return addUnknown(tasks, action.tasks);
    case 'listed-anew': {
      const listed = new Map(action.tasks.map((task) => [task.taskId, task]));
      let next = tasks;
      for (const taskId of action.ranBefore) {
        const entry = next.get(taskId);
        if (!entry || !isRunningTask(entry)) continue;
        const task = listed.get(taskId);
        if (task) next = withSummary(next, task);
        else {
          const summary = { ...entry.summary, status: 'killed', endedAt: action.now };
          next = new Map(next).set(taskId, { ...entry, summary, stopping: false });
        }
      }
      // Finished ones may have been cleared away.
      return addUnknown(
        next,
        action.tasks.filter(({ status }) => status === 'running'),
      );
    }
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
      const news = action.chunks.filter(
        (chunk) => chunk.observedOutputSize > (entry?.summary.observedOutputSize ?? 0),
      );
      if (!entry || news.length === 0) return tasks;
      const logChunks = lastChunks([...entry.logChunks, ...news]);
      return new Map(tasks).set(action.taskId, { ...entry, logChunks });
    }
    case 'marked': {
      const entry = tasks.get(action.taskId);
      return entry ? new Map(tasks).set(action.taskId, { ...entry, ...action.mark }) : tasks;
    }
  }
}

export const inOrderOfStart = (tasks: BackgroundTasks): BackgroundTaskEntry[] =>
  [...tasks.values()].sort((a, b) => a.summary.startedAt.localeCompare(b.summary.startedAt));

/** The end of what a command has printed, as far as it is kept. */
export const logOf = ({ summary, logChunks }: BackgroundTaskEntry): string =>
  (summary.output + logChunks.map(({ text }) => text).join('')).slice(-KEPT_LOG);

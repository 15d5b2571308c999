import type {
  BackgroundTaskSummary,
  TaskEvent,
  TaskOutputChunk,
} from '../../../shared/background-task';
import { getBackgroundCommandsApi, onRuntimeConnected } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  type BackgroundTaskAction,
  type BackgroundTaskEntry,
  type BackgroundTasks,
  isRunningTask,
  type LogChunk,
  MAX_LOG_CHUNKS,
  MAX_LOG_LENGTH,
  reduceBackgroundTasks,
  sortByStartTime,
} from './background-tasks';
import { decodeTaskOutputChunk } from './decode-task-output-chunk';

/**
 * The minimum time between two updates of the log. More frequent updates would waste memory, and nobody could read
 * them.
 */
const DRAW_EVERY_MS = 100;

interface Place {
  conversationId: string;
  projectPath: string;
}

/** Decodes only the newest chunks of output, because the log keeps only a limited length. */
function readEnd(chunks: readonly TaskOutputChunk[]): LogChunk[] {
  const newestChunks: LogChunk[] = [];
  let length = 0;
  for (const { chunk, fromStderr, observedOutputSize } of chunks.toReversed()) {
    if (length >= MAX_LOG_LENGTH) break;
    const text = decodeTaskOutputChunk(chunk);
    length += text.length;
    newestChunks.unshift({ fromStderr, text, observedOutputSize });
  }
  return newestChunks;
}

function getSummary(event: Exclude<TaskEvent['event'], { $case: 'outputAppended' }>) {
  if (event.$case === 'started') return event.started.task;
  return event.$case === 'terminal' ? event.terminal.task : event.statusChanged.task;
}

/** Tracks the background tasks of the chat on screen. */
export class BackgroundTasksOwner {
  private readonly store = createSnapshotStore<BackgroundTasks>(new Map());
  private listed: readonly BackgroundTaskEntry[] = [];
  private place: Place | null = null;
  private isRead = false;
  private readonly subscribed = new Set<string>();
  /** The output that commands have printed but that hasn't been added to the log yet. */
  private printed: TaskOutputChunk[] = [];
  private isDrawingSoon = false;
  private drawnAt = Number.NEGATIVE_INFINITY;

  getTasks = () => this.listed;
  getRunningCount = () => this.listed.filter(isRunningTask).length;
  subscribe = (listener: () => void) => this.store.subscribe(listener);

  /** Listens for events of background tasks until the returned function is called. */
  follow = (): (() => void) => {
    const unsubscribers = [
      getBackgroundCommandsApi()?.onTaskEvent?.(this.handleTaskEvent),
      onRuntimeConnected(() => void this.reloadTasks()),
    ];
    return () => {
      this.enter(null, null);
      for (const unsubscribe of unsubscribers) unsubscribe?.();
    };
  };

  enter(conversationId: string | null, projectPath: string | null): void {
    const newPlace = conversationId && projectPath ? { conversationId, projectPath } : null;
    if (this.place?.conversationId === newPlace?.conversationId) {
      if (this.place && newPlace) this.place.projectPath = newPlace.projectPath;
      return;
    }
    for (const taskId of Array.from(this.subscribed)) this.collapse(taskId);
    this.printed = [];
    this.dispatch({ type: 'left' });
    this.place = newPlace;
    this.isRead = false;
    void this.loadTasks();
  }

  /** Subscribes to the task's output, and loads its earlier output. */
  expand = (taskId: string): void => {
    if (!this.place || this.subscribed.has(taskId)) return;
    this.subscribed.add(taskId);
    this.dispatch({ type: 'marked', taskId, mark: { expanded: true } });
    void this.subscribeToOutput(taskId, this.place.conversationId);
  };

  collapse = (taskId: string): void => {
    if (!this.place || !this.subscribed.delete(taskId)) return;
    this.dispatch({ type: 'marked', taskId, mark: { expanded: false } });
    const { conversationId } = this.place;
    void getBackgroundCommandsApi()
      ?.unsubscribeTaskOutput?.(taskId, conversationId)
      .catch(() => {});
  };

  stop = async (taskId: string): Promise<void> => {
    const { place } = this;
    const entry = this.store.getSnapshot().get(taskId);
    const stop = getBackgroundCommandsApi()?.stopBackgroundTask;
    if (!place || !stop || !entry || !isRunningTask(entry) || entry.stopping) return;
    this.dispatch({ type: 'marked', taskId, mark: { stopping: true } });
    // Ignores errors, because the task's next event says whether it has stopped.
    await stop(place.projectPath, taskId, place.conversationId).catch(() => {});
    this.dispatch({ type: 'marked', taskId, mark: { stopping: false } });
  };

  /** Removes the finished tasks, because they belong to earlier turns. */
  clearTerminal = (): void => {
    this.dispatch({ type: 'finished-cleared' });
    for (const taskId of this.subscribed) {
      if (!this.store.getSnapshot().has(taskId)) this.subscribed.delete(taskId);
    }
  };

  private dispatch(action: BackgroundTaskAction): void {
    const newTasks = reduceBackgroundTasks(this.store.getSnapshot(), action);
    if (newTasks === this.store.getSnapshot()) return;
    this.listed = sortByStartTime(newTasks);
    this.store.publish(newTasks);
  }

  /**
   * Reads the chat's background tasks. Returns null if the list isn't available, or if another chat has been opened in
   * the meantime.
   */
  private async read(): Promise<BackgroundTaskSummary[] | null> {
    const { place } = this;
    const list = getBackgroundCommandsApi()?.listBackgroundTasks;
    if (!place || !list) return null;
    const answer = await list(place.projectPath, place.conversationId).catch(() => null);
    return answer?.success && place === this.place ? answer.tasks : null;
  }

  private async loadTasks(): Promise<void> {
    const tasks = await this.read();
    if (!tasks) return;
    this.isRead = true;
    this.dispatch({ type: 'listed', tasks });
  }

  /**
   * Reloads the tasks after a reconnection to the agent runtime. If the agent runtime was restarted, the earlier tasks
   * have ended.
   */
  private async reloadTasks(): Promise<void> {
    if (!this.isRead) return this.loadTasks();
    const previouslyRunning = this.listed
      .filter(isRunningTask)
      .map(({ summary }) => summary.taskId);
    const tasks = await this.read();
    const now = new Date().toISOString();
    if (tasks) this.dispatch({ type: 'listed-anew', tasks, ranBefore: previouslyRunning, now });
  }

  private async subscribeToOutput(taskId: string, conversationId: string): Promise<void> {
    const answer = await getBackgroundCommandsApi()
      ?.subscribeTaskOutput?.(taskId, conversationId)
      .catch(() => null);
    if (!answer?.success || !this.subscribed.has(taskId)) return;
    const tasks = await this.read();
    const task = tasks?.find((listedTask) => listedTask.taskId === taskId);
    if (task) this.dispatch({ type: 'caught-up', task });
  }

  private handleTaskEvent = ({ event }: TaskEvent): void => {
    if (!this.place || !event) return;
    const { conversationId } = this.place;
    if (event.$case === 'outputAppended') {
      if (event.outputAppended.conversationId === conversationId)
        this.queueOutput(event.outputAppended);
      return;
    }
    const task = getSummary(event);
    if (task.conversationId === conversationId) this.dispatch({ type: 'told', task });
  };

  /**
   * Queues output for the next update of the log. The first chunk is shown at once; later ones wait for
   * `DRAW_EVERY_MS`.
   */
  private queueOutput(chunk: TaskOutputChunk): void {
    this.printed.push(chunk);
    if (this.printed.length > MAX_LOG_CHUNKS) this.printed.shift();
    if (this.isDrawingSoon) return;
    this.isDrawingSoon = true;
    const delay = Math.max(0, this.drawnAt + DRAW_EVERY_MS - performance.now());
    setTimeout(() => requestAnimationFrame(this.flushOutput), delay);
  }

  private flushOutput = (): void => {
    this.isDrawingSoon = false;
    this.drawnAt = performance.now();
    const printed = this.printed.splice(0);
    for (const taskId of new Set(printed.map((chunk) => chunk.taskId))) {
      const chunks = readEnd(printed.filter((chunk) => chunk.taskId === taskId));
      this.dispatch({ type: 'printed', taskId, chunks });
    }
  };
}

import type {
  BackgroundTaskSummary,
  TaskEvent,
  TaskOutputChunk,
} from '../../../shared/background-task';
import { backgroundCommands, onRuntimeConnected } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  type BackgroundTaskAction,
  type BackgroundTaskEntry,
  type BackgroundTasks,
  inOrderOfStart,
  isRunningTask,
  KEPT_CHUNKS,
  KEPT_LOG,
  type LogChunk,
  reduceBackgroundTasks,
} from './background-tasks';
import { decodeTaskOutputChunk } from './decode-task-output-chunk';

/** Nobody reads more of a flood than this shows, and each drawing leaves much to clear away. */
const DRAW_EVERY_MS = 100;

interface Place {
  conversationId: string;
  projectPath: string;
}

/** The chunks that the log keeps, as texts. */
function readEnd(chunks: readonly TaskOutputChunk[]): LogChunk[] {
  const kept: LogChunk[] = [];
  let length = 0;
  for (const { chunk, fromStderr, observedOutputSize } of chunks.toReversed()) {
    if (length >= KEPT_LOG) break;
    const text = decodeTaskOutputChunk(chunk);
    length += text.length;
    kept.unshift({ fromStderr, text, observedOutputSize });
  }
  return kept;
}

function summaryIn(event: Exclude<TaskEvent['event'], { $case: 'outputAppended' }>) {
  if (event.$case === 'started') return event.started.task;
  return event.$case === 'terminal' ? event.terminal.task : event.statusChanged.task;
}

/** Follows the commands that the agent of the chat on screen runs in the background. */
export class BackgroundTasksOwner {
  private readonly store = createSnapshotStore<BackgroundTasks>(new Map());
  private listed: readonly BackgroundTaskEntry[] = [];
  private place: Place | null = null;
  private isRead = false;
  private readonly subscribed = new Set<string>();
  /** What was printed since the last drawing, undecoded: most of a flood is never shown. */
  private printed: TaskOutputChunk[] = [];
  private isDrawingSoon = false;
  private drawnAt = Number.NEGATIVE_INFINITY;

  getTasks = () => this.listed;
  getRunningCount = () => this.listed.filter(isRunningTask).length;
  subscribe = (listener: () => void) => this.store.subscribe(listener);

  /** Hears of the commands until the returned function is called. */
  follow = (): (() => void) => {
    const ends = [
      backgroundCommands()?.onTaskEvent?.(this.hear),
      onRuntimeConnected(() => void this.readAnew()),
    ];
    return () => {
      this.enter(null, null);
      for (const end of ends) end?.();
    };
  };

  enter(conversationId: string | null, projectPath: string | null): void {
    const next = conversationId && projectPath ? { conversationId, projectPath } : null;
    if (this.place?.conversationId === next?.conversationId) {
      // With its first change a chat moves into a worktree; its commands go on.
      if (this.place && next) this.place.projectPath = next.projectPath;
      return;
    }
    for (const taskId of Array.from(this.subscribed)) this.collapse(taskId);
    this.printed = [];
    this.take({ type: 'left' });
    this.place = next;
    this.isRead = false;
    void this.readFirst();
  }

  /** Shows what the command prints from now on, and what it has printed before. */
  expand = (taskId: string): void => {
    if (!this.place || this.subscribed.has(taskId)) return;
    this.subscribed.add(taskId);
    this.take({ type: 'marked', taskId, mark: { expanded: true } });
    void this.catchUp(taskId, this.place.conversationId);
  };

  collapse = (taskId: string): void => {
    if (!this.place || !this.subscribed.delete(taskId)) return;
    this.take({ type: 'marked', taskId, mark: { expanded: false } });
    const { conversationId } = this.place;
    void backgroundCommands()
      ?.unsubscribeTaskOutput?.(taskId, conversationId)
      .catch(() => {});
  };

  stop = async (taskId: string): Promise<void> => {
    const { place } = this;
    const entry = this.store.getSnapshot().get(taskId);
    const stop = backgroundCommands()?.stopBackgroundTask;
    if (!place || !stop || !entry || !isRunningTask(entry) || entry.stopping) return;
    this.take({ type: 'marked', taskId, mark: { stopping: true } });
    // Its next event says whether it has stopped.
    await stop(place.projectPath, taskId, place.conversationId).catch(() => {});
    this.take({ type: 'marked', taskId, mark: { stopping: false } });
  };

  /** What has ended belongs to earlier turns. */
  clearTerminal = (): void => {
    this.take({ type: 'finished-cleared' });
    for (const taskId of this.subscribed) {
      if (!this.store.getSnapshot().has(taskId)) this.subscribed.delete(taskId);
    }
  };

  private take(action: BackgroundTaskAction): void {
    const next = reduceBackgroundTasks(this.store.getSnapshot(), action);
    if (next === this.store.getSnapshot()) return;
    this.listed = inOrderOfStart(next);
    this.store.publish(next);
  }

  /** Null when nobody can tell, or the chat was left meanwhile. */
  private async read(): Promise<BackgroundTaskSummary[] | null> {
    const { place } = this;
    const list = backgroundCommands()?.listBackgroundTasks;
    if (!place || !list) return null;
    const answer = await list(place.projectPath, place.conversationId).catch(() => null);
    return answer?.success && place === this.place ? answer.tasks : null;
  }

  private async readFirst(): Promise<void> {
    const tasks = await this.read();
    if (!tasks) return;
    this.isRead = true;
    this.take({ type: 'listed', tasks });
  }

  /** The agent runtime is there again, or another one that knows nothing of the commands. */
  private async readAnew(): Promise<void> {
    if (!this.isRead) return this.readFirst();
    const ranBefore = this.listed.filter(isRunningTask).map(({ summary }) => summary.taskId);
    const tasks = await this.read();
    const now = new Date().toISOString();
    if (tasks) this.take({ type: 'listed-anew', tasks, ranBefore, now });
  }

  private async catchUp(taskId: string, conversationId: string): Promise<void> {
    const answer = await backgroundCommands()
      ?.subscribeTaskOutput?.(taskId, conversationId)
      .catch(() => null);
    if (!answer?.success || !this.subscribed.has(taskId)) return;
    const task = (await this.read())?.find((listed) => listed.taskId === taskId);
    if (task) this.take({ type: 'caught-up', task });
  }

  private hear = ({ event }: TaskEvent): void => {
    if (!this.place || !event) return;
    const { conversationId } = this.place;
    if (event.$case === 'outputAppended') {
      if (event.outputAppended.conversationId === conversationId) this.gather(event.outputAppended);
      return;
    }
    const task = summaryIn(event);
    if (task.conversationId === conversationId) this.take({ type: 'told', task });
  };

  /** The first line shows at once; of a flood only the end is read at all. */
  private gather(chunk: TaskOutputChunk): void {
    this.printed.push(chunk);
    if (this.printed.length > KEPT_CHUNKS) this.printed.shift();
    if (this.isDrawingSoon) return;
    this.isDrawingSoon = true;
    const pause = Math.max(0, this.drawnAt + DRAW_EVERY_MS - performance.now());
    setTimeout(() => requestAnimationFrame(this.takePrinted), pause);
  }

  private takePrinted = (): void => {
    this.isDrawingSoon = false;
    this.drawnAt = performance.now();
    const printed = this.printed.splice(0);
    for (const taskId of new Set(printed.map((chunk) => chunk.taskId))) {
      const chunks = readEnd(printed.filter((chunk) => chunk.taskId === taskId));
      this.take({ type: 'printed', taskId, chunks });
    }
  };
}

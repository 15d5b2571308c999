import { ForcedSingleFlight } from '../../../../base/common/single-flight';
import { scheduleUndoableAction } from '../../services/action-snackbar';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { showAlert } from '../../services/show-alert';
import { createSnapshotStore } from '../../services/snapshot-store';
import { PullRequestWatch } from './pull-request-watch';
import {
  byStatus,
  replaceChangedTasks,
  reuseUnchangedTasks,
  sortTasksByPosition,
  type Task,
  type TaskPatch,
  type TaskStatus,
  type TasksByStatus,
} from './task';
import { type NewTask, taskDrafts } from './task-drafts';
import { tasksApi } from './tasks-api';

export interface TaskBoardState {
  projectId: string | null;
  /** Sorted in the same order as on the board. */
  tasks: readonly Task[];
  byStatus: TasksByStatus;
  /** Whether the first load has ended, successfully or not. */
  loaded: boolean;
  /** Whether the project's tasks have ever been loaded. If not, an empty list doesn't mean that there are none. */
  isRead: boolean;
  loadError: string | null;
  /** Why the last change failed. It remains until the user's next change or refresh. */
  changeError: string | null;
  /** The ID of the task for which the last change failed. */
  refusedTaskId: string | null;
  busyTaskIds: ReadonlySet<string>;
}

/** The project on screen and its running requests. They are canceled when the user opens another project. */
interface Visit {
  projectId: string;
  controller: AbortController;
  loads: ForcedSingleFlight<void>;
  /**
   * The number of changes that the user has made to tasks. If this number has increased since a task list was
   * requested, that list is outdated and ignored.
   */
  ownChanges: number;
}

const EMPTY: TaskBoardState = {
  projectId: null,
  tasks: [],
  byStatus: byStatus([]),
  loaded: false,
  isRead: false,
  loadError: null,
  changeError: null,
  refusedTaskId: null,
  busyTaskIds: new Set(),
};

/** Keeps the tasks of the project on screen up to date with the cloud service. */
export class TaskStore {
  private readonly state = createSnapshotStore(EMPTY);
  private visit: Visit | null = null;
  private folder: string | null = null;
  private pullRequests: PullRequestWatch | null = null;

  getState = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  /**
   * Reloads the tasks whenever one of them changes, for example because another user has edited it. The returned
   * function stops this.
   */
  follow = (): (() => void) => {
    userRealtimeChannel.on('tasksChanged', this.handleTaskChange);
    userRealtimeChannel.on('reconcileRequired', this.reloadAfterReconnect);
    return () => {
      userRealtimeChannel.off('tasksChanged', this.handleTaskChange);
      userRealtimeChannel.off('reconcileRequired', this.reloadAfterReconnect);
      this.enter(null, null);
      this.state.publish(EMPTY);
    };
  };

  /** Opens a project. Its pull requests are only checked if it has a folder on this computer. */
  enter(projectId: string | null, folder: string | null): void {
    const isOtherProject = projectId !== (this.visit?.projectId ?? null);
    if (!isOtherProject && folder === this.folder) return;
    this.folder = folder;
    this.pullRequests?.end();
    this.pullRequests =
      projectId && folder
        ? new PullRequestWatch({
            projectId,
            read: () => this.getState().tasks,
            take: (changedTasks) =>
              this.show(replaceChangedTasks(this.getState().tasks, changedTasks)),
          })
        : null;
    if (!isOtherProject) {
      this.pullRequests?.request(false);
      return;
    }
    this.visit?.controller.abort();
    this.state.publish({ ...EMPTY, projectId });
    this.visit = projectId
      ? {
          projectId,
          controller: new AbortController(),
          loads: new ForcedSingleFlight(),
          ownChanges: 0,
        }
      : null;
    void this.load(false);
  }

  refresh = (): Promise<void> => {
    this.set({ changeError: null });
    return this.load(false);
  };

  /** Loads the tasks again if that failed before, such as after a lost connection. */
  retry = (): void => {
    if (this.getState().loadError) void this.load(false);
  };

  /** Creates a task, and throws if the service refuses it. Updates the board only if the project is still on screen. */
  async createTask(projectId: string, newTask: NewTask): Promise<void> {
    this.set({ changeError: null });
    const task = await tasksApi.create(projectId, newTask);
    if (this.visit?.projectId !== projectId) return;
    const others = this.getState().tasks.filter(({ id }) => id !== task.id);
    this.changed(this.visit, sortTasksByPosition([...others, task]));
  }

  async updateTask(task: Task, patch: TaskPatch): Promise<boolean> {
    const update = async () => {
      const saved = await tasksApi.update(task, patch);
      taskDrafts.keepEdit(task, null);
      return this.replace(saved);
    };
    return this.change(task, update, 'Task update failed.');
  }

  async moveTask(task: Task, target: TaskStatus): Promise<void> {
    if (target === task.status) return;
    const move = async () => this.replace(await tasksApi.move(task, target));
    await this.change(task, move, 'Task move failed.');
  }

  /** Archives a task after a few seconds, during which the user can undo it. An archived task can't be restored. */
  archiveTask(task: Task): void {
    const archive = async () => {
      await tasksApi.archive(task);
      taskDrafts.keepEdit(task, null);
      return this.getState().tasks.filter(({ id }) => id !== task.id);
    };
    this.mark(task.id, true);
    scheduleUndoableAction(
      `Archiving ${task.displayId} “${task.title}”…`,
      () => this.change(task, archive, 'Task archive failed.').then(() => {}),
      () => this.mark(task.id, false),
    );
  }

  private handleTaskChange = ({ projectId }: UserChannelEvents['tasksChanged'][0]): void => {
    if (projectId === this.visit?.projectId) void this.load(true);
  };

  private reloadAfterReconnect = (): void => {
    void this.load(true).then(() => this.pullRequests?.request(true));
  };

  /**
   * Loads the tasks. If a request is already running, waits for it instead. With `isForced`, another request follows,
   * so that the latest changes are included.
   */
  private async load(isForced: boolean): Promise<void> {
    const { visit } = this;
    await visit?.loads.run(isForced, () => this.read(visit));
  }

  private async read(visit: Visit): Promise<void> {
    const { projectId, controller, ownChanges } = visit;
    const { signal } = controller;
    if (signal.aborted) return;
    try {
      const loadedTasks = await tasksApi.list(projectId, signal);
      if (signal.aborted || ownChanges !== visit.ownChanges) return;
      this.show(reuseUnchangedTasks(this.getState().tasks, loadedTasks), {
        loaded: true,
        isRead: true,
        loadError: null,
      });
      this.pullRequests?.request(false);
    } catch (error) {
      if (signal.aborted) return;
      this.set({ loaded: true, loadError: getFailureMessage(error, 'Could not load Tasks.') });
    }
  }

  /** Runs `request`, which changes a task and returns all tasks after the change. Returns whether it succeeded. */
  private async change(
    { id, projectId, displayId }: Task,
    request: () => Promise<readonly Task[]>,
    fallback: string,
  ): Promise<boolean> {
    const { visit } = this;
    this.set({ changeError: null });
    this.mark(id, true);
    try {
      const tasks = await request();
      if (visit?.projectId === projectId) this.changed(visit, tasks);
      return true;
    } catch (error) {
      const reason = getFailureMessage(error, fallback);
      if (visit && visit === this.visit && visit.projectId === projectId) {
        this.set({ changeError: reason, refusedTaskId: id });
        void this.load(true);
      } else {
        showAlert(`${displayId}: ${reason}`);
      }
      return false;
    } finally {
      this.mark(id, false);
    }
  }

  private changed(visit: Visit, tasks: readonly Task[]): void {
    if (visit !== this.visit) return;
    visit.ownChanges += 1;
    const hadError = this.getState().loadError !== null;
    this.show(tasks, { loadError: null });
    if (hadError || visit.loads.current()) void this.load(true);
  }

  private replace = (task: Task) => replaceChangedTasks(this.getState().tasks, [task]);

  private show(tasks: readonly Task[], otherChanges: Partial<TaskBoardState> = {}): void {
    this.set({ tasks, byStatus: byStatus(tasks), ...otherChanges });
  }

  private set(changes: Partial<TaskBoardState>): void {
    this.state.publish((before) => ({ ...before, ...changes }));
  }

  private mark(taskId: string, isBusy: boolean): void {
    const busyTaskIds = new Set(this.getState().busyTaskIds);
    if (isBusy) busyTaskIds.add(taskId);
    else busyTaskIds.delete(taskId);
    this.set({ busyTaskIds });
  }
}

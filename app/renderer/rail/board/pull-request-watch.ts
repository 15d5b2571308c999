import { DESKTOP_PLATFORM, platformService } from '../../services/platform/platform-service';
import type { Task } from './task';
import { getPullRequestsFingerprint, taskPullRequestReferences } from './task-pull-requests';
import { tasksApi } from './tasks-api';

const PAUSE_MS = 500;
const INTERVAL_MS = 120_000;

interface WatchedTasks {
  projectId: string;
  read(): readonly Task[];
  take(changed: readonly Task[]): void;
}

/**
 * Reports the state of the tasks' pull requests to the cloud service, which then moves the tasks on the board. Only one
 * check runs at a time. All requests that arrive during a check lead to a single further check.
 */
export class PullRequestWatch {
  private readonly controller = new AbortController();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isLooking = false;
  private wantsAnother = false;
  private seenKey: string | null = null;

  constructor(private readonly tasks: WatchedTasks) {
    const { signal } = this.controller;
    const checkNow = () => this.request(true);
    window.addEventListener('focus', checkNow, { signal });
    window.addEventListener('online', checkNow, { signal });
    window.addEventListener('vostrel:task-pr-reconcile-needed', checkNow, { signal });
    const checkWhenVisible = () => {
      if (document.visibilityState === 'visible') checkNow();
    };
    document.addEventListener('visibilitychange', checkWhenVisible, { signal });
    const interval = setInterval(checkNow, INTERVAL_MS);
    signal.addEventListener('abort', () => {
      clearInterval(interval);
      clearTimeout(this.timer);
    });
  }

  end(): void {
    this.controller.abort();
  }

  /**
   * Requests a check of the pull requests. Without `isForced`, the check is skipped if nothing has changed since the
   * last check.
   */
  request(isForced: boolean): void {
    if (this.controller.signal.aborted || platformService.getPlatform() !== DESKTOP_PLATFORM)
      return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.checkPullRequests(isForced), PAUSE_MS);
  }

  private async checkPullRequests(isForced: boolean): Promise<void> {
    if (this.isLooking) {
      this.wantsAnother = true;
      return;
    }
    const references = taskPullRequestReferences(this.tasks.read());
    const key = references.length > 0 ? getPullRequestsFingerprint(references) : null;
    if (!key) this.seenKey = null;
    if (!key || (!isForced && key === this.seenKey)) return;

    this.isLooking = true;
    const { signal } = this.controller;
    try {
      const answer = await platformService.observeTaskPullRequests(references);
      if (signal.aborted || !answer.success) return;
      const { projectId } = this.tasks;
      const { results } = await tasksApi.reconcilePrState(projectId, answer.observations, signal);
      if (signal.aborted) return;
      this.tasks.take(results.flatMap(({ task }) => task ?? []));
      this.seenKey = key;
    } catch (error) {
      if (!signal.aborted) console.error('[tasks] Pull Request reconciliation failed', error);
    } finally {
      this.isLooking = false;
      if (this.wantsAnother && !signal.aborted) {
        this.wantsAnother = false;
        void this.checkPullRequests(true);
      }
    }
  }
}

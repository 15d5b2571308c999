import { replaceEqualDeep } from '@tanstack/react-query';
import { ForcedSingleFlight } from '../../../../base/common/single-flight';
import {
  type DeploymentRun,
  isDeploymentActive,
} from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../../services/snapshot-store';

export interface Deployments {
  /** Newest first. */
  runs: readonly DeploymentRun[];
  /** Whether the first request for the list has ended, successfully or not. */
  isLoaded: boolean;
  /** Why the list couldn't be loaded last time. */
  error: string | null;
}

interface Visit {
  projectId: string;
  controller: AbortController;
  loads: ForcedSingleFlight<void>;
}

const EMPTY: Deployments = { runs: [], isLoaded: false, error: null };
const TIMEOUT_MS = 15_000;
const ACTIVE_INTERVAL_MS = 2000;
const VISIBLE_INTERVAL_MS = 15_000;

/** Keeps the list of the current project's deployments up to date. */
export class DeploymentStore {
  /**
   * The environment values that the user has typed for deployments that wait for them, by deployment ID. They are kept
   * while the user looks at another chat, but only in this window's memory.
   */
  readonly typedValues = new Map<string, Record<string, string>>();
  private readonly state = createSnapshotStore(EMPTY);
  private visit: Visit | null = null;
  private isSeen = false;
  private isAwaited = false;
  private timer: ReturnType<typeof setInterval> | undefined;
  private interval: number | null = null;

  constructor(private readonly refreshAllowance: () => Promise<unknown>) {}

  getState = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);
  latest = (): DeploymentRun | undefined => this.getState().runs[0];

  enter(projectId: string | null): void {
    if (projectId === (this.visit?.projectId ?? null)) return;
    this.visit?.controller.abort();
    this.visit = projectId
      ? { projectId, controller: new AbortController(), loads: new ForcedSingleFlight() }
      : null;
    this.state.publish(EMPTY);
    this.isAwaited = false;
    this.updateTimer();
    void this.load(false);
  }

  /** Sets whether the list is on screen. While it is hidden, it is reloaded only if something is being published. */
  setVisible = (isSeen: boolean): void => {
    this.isSeen = isSeen;
    this.updateTimer();
  };

  /**
   * Sets whether the user is publishing something. While this is true, the list is reloaded often, so that the new
   * deployment appears soon.
   */
  setAwaited(isAwaited: boolean): void {
    this.isAwaited = isAwaited;
    this.updateTimer();
  }

  /** Loads the list. If a request is already running, another one follows, so that the latest changes are included. */
  refresh = async (): Promise<void> => {
    await Promise.all([this.load(true), this.visit && this.refreshAllowance()]);
  };

  private async load(isForced: boolean): Promise<void> {
    const { visit } = this;
    await visit?.loads.run(isForced, () => this.read(visit));
  }

  private async read({ projectId, controller }: Visit): Promise<void> {
    const canceled = controller.signal;
    if (canceled.aborted) return;
    try {
      const signal = AbortSignal.any([canceled, AbortSignal.timeout(TIMEOUT_MS)]);
      const loadedRuns = await deploymentsApi.list(projectId, signal);
      if (canceled.aborted) return;
      for (const { id, inputState } of loadedRuns) if (!inputState) this.typedValues.delete(id);
      this.state.publish(({ runs }) => ({
        runs: replaceEqualDeep(runs, loadedRuns),
        isLoaded: true,
        error: null,
      }));
    } catch (error) {
      if (canceled.aborted) return;
      const reason = getFailureMessage(error, 'Could not load publishes.');
      this.state.publish((before) => ({ ...before, isLoaded: true, error: reason }));
    }
    this.updateTimer();
  }

  private updateTimer(): void {
    const isActive = this.isAwaited || this.getState().runs.some(isDeploymentActive);
    const isWanted = this.visit !== null && (this.isSeen || isActive);
    const shownInterval = isActive ? ACTIVE_INTERVAL_MS : VISIBLE_INTERVAL_MS;
    const interval = isWanted ? shownInterval : null;
    if (interval === this.interval) return;
    this.interval = interval;
    clearInterval(this.timer);
    if (interval !== null) this.timer = setInterval(() => void this.load(false), interval);
  }
}

import { replaceEqualDeep } from '@tanstack/react-query';
import { ForcedSingleFlight } from '../../../../base/common/single-flight';
import {
  type DeploymentRun,
  isDeploymentActive,
} from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../../services/snapshot-store';

export interface Deployments {
  /** Newest first. */
  runs: readonly DeploymentRun[];
  /** The list was read, well or not. */
  isLoaded: boolean;
  /** Why it could not be read last. */
  error: string | null;
}

/** One project for as long as it is on screen. */
interface Visit {
  projectId: string;
  controller: AbortController;
  loads: ForcedSingleFlight<void>;
}

const EMPTY: Deployments = { runs: [], isLoaded: false, error: null };
const DEADLINE_MS = 15_000;
const WHILE_ACTIVE_MS = 2000;
const WHILE_SEEN_MS = 15_000;

/** The publishes of the project on screen. */
export class DeploymentStore {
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
    this.keepTime();
    void this.load(false);
  }

  /** Somebody looks at the list. */
  setVisible = (isSeen: boolean): void => {
    this.isSeen = isSeen;
    this.keepTime();
  };

  /** A publish is under way, which has a run long before it ends. */
  setAwaited(isAwaited: boolean): void {
    this.isAwaited = isAwaited;
    this.keepTime();
  }

  /** Reads what there is now, and not what a read under way has seen before. */
  refresh = async (): Promise<void> => {
    await Promise.all([this.load(true), this.visit && this.refreshAllowance()]);
  };

  private async load(isForced: boolean): Promise<void> {
    const { visit } = this;
    await visit?.loads.run(isForced, () => this.read(visit));
  }

  private async read({ projectId, controller }: Visit): Promise<void> {
    const left = controller.signal;
    if (left.aborted) return;
    try {
      const signal = AbortSignal.any([left, AbortSignal.timeout(DEADLINE_MS)]);
      const listed = await deploymentsApi.list(projectId, signal);
      if (left.aborted) return;
      this.state.publish(({ runs }) => ({
        runs: replaceEqualDeep(runs, listed),
        isLoaded: true,
        error: null,
      }));
    } catch (error) {
      if (left.aborted) return;
      const reason = failureText(error, 'Could not load publishes.');
      this.state.publish((before) => ({ ...before, isLoaded: true, error: reason }));
    }
    this.keepTime();
  }

  private keepTime(): void {
    const isActive = this.isAwaited || this.getState().runs.some(isDeploymentActive);
    const isWanted = this.visit !== null && (this.isSeen || isActive);
    const interval = isWanted ? (isActive ? WHILE_ACTIVE_MS : WHILE_SEEN_MS) : null;
    if (interval === this.interval) return;
    this.interval = interval;
    clearInterval(this.timer);
    if (interval !== null) this.timer = setInterval(() => void this.load(false), interval);
  }
}

import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import { getErrorMessage } from '../../../base/common/message-of';
import { RetrySchedule } from '../../../base/node/retry-schedule';
import type { MissingRequirement } from '../../shared/channels/backend';
import { toIpcFailure } from '../../shared/ipc-failure';
import type { RuntimeSessionIdentity } from './runtime-availability';

/** The steps that prepare each new process of the agent runtime, in this order. */
export type PreparationSteps = readonly {
  link: MissingRequirement['name'];
  /**
   * Carries out the step. It calls `assertCurrent` to stop with an error if the runtime process has ended in the
   * meantime.
   */
  perform: (assertCurrent: () => void) => Promise<void>;
}[];

export interface RuntimeProcessStateOptions {
  preparation: PreparationSteps;
  isShuttingDown: () => boolean;
  /** Called when the state of the runtime has changed. */
  onChange: (isReconnected: boolean) => void;
  onError: (error: Error) => void;
}

const SLOW_STATUS_MS = 100;

const serializeStatus = (status: SidecarRuntimeStatus | null) =>
  JSON.stringify([
    status?.phase,
    status?.reasonCode,
    status?.attempt,
    status?.nextRetryAt,
    status?.runtimeGeneration,
  ]);

/**
 * Tracks the agent runtime's current process in two phases: first its preparation, which is retried until it succeeds,
 * then its connection to the cloud service.
 */
export class RuntimeProcessState {
  /** Increases with each new process, so that results for an earlier one can be discarded. */
  private epoch = 0;
  private preparing: Promise<void> | null = null;
  /** The number of completed preparation steps. If the next step has failed, `failure` contains the reason. */
  private completedSteps = 0;
  private failure: string | null = null;
  private readonly retry = new RetrySchedule();
  /** Handles the reports from the runtime one at a time, in the order in which they arrive. */
  private reports: Promise<unknown> = Promise.resolve();
  private report: SidecarRuntimeStatus | null = null;
  private hasBeenReady = false;

  constructor(private readonly options: RuntimeProcessStateOptions) {}

  getReport = (): SidecarRuntimeStatus | null => this.report;
  /** Returns the first preparation step that hasn't been completed; null if there is none. */
  getMissing(): MissingRequirement | null {
    const next = this.options.preparation[this.completedSteps];
    return next
      ? { name: next.link, hasFailed: this.failure !== null, reason: this.failure }
      : null;
  }

  /** Returns the runtime's current session with the cloud service, or null if it has none. */
  getIdentity(): RuntimeSessionIdentity | null {
    const { runtimeId = '', runtimeGeneration = 0 } = this.report ?? {};
    return runtimeId && runtimeGeneration > 0 ? { runtimeId, generation: runtimeGeneration } : null;
  }

  /** Starts again from the initial state, because the runtime's process has ended or been replaced. */
  begin(): void {
    this.epoch += 1;
    this.preparing = null;
    this.completedSteps = 0;
    this.failure = null;
    this.retry.reset();
    this.report = null;
  }

  async end(): Promise<void> {
    this.begin();
    await this.reports;
    this.hasBeenReady = false;
  }

  prepare(): Promise<void> {
    if (this.preparing) return this.preparing;
    const { epoch } = this;
    const preparing = this.performSteps(epoch)
      .then(() => this.retry.reset())
      .catch((error) => {
        console.error('[Backend] failed to prepare the agent runtime', getErrorMessage(error));
        if (this.epoch === epoch) {
          this.failure = toIpcFailure(
            error,
            'Vostrel could not prepare the program that runs your agents.',
          ).error;
          this.retry.schedule(() => this.prepare().catch(() => {}));
          this.options.onChange(false);
        }
        throw error;
      })
      .finally(() => {
        if (this.preparing === preparing) this.preparing = null;
      });
    this.preparing = preparing;
    return preparing;
  }

  private async performSteps(epoch: number): Promise<void> {
    const assertCurrent = () => {
      if (this.epoch !== epoch) throw new Error('The program that runs your agents has stopped.');
    };
    for (const { perform: bring } of this.options.preparation.slice(this.completedSteps)) {
      await bring(assertCurrent);
      assertCurrent();
      this.completedSteps += 1;
      this.failure = null;
    }
  }

  receive(report: SidecarRuntimeStatus): void {
    const { epoch } = this;
    const arrivedAt = performance.now();
    this.reports = this.reports.then(() => {
      if (this.options.isShuttingDown() || this.epoch !== epoch) return;
      try {
        this.apply(report);
      } catch (error) {
        console.error('[Backend] failed to apply sidecar runtime status', error);
        this.options.onError(error as Error);
      }
      const delayMs = Math.round(performance.now() - arrivedAt);
      if (delayMs >= SLOW_STATUS_MS) {
        const { phase } = report;
        console.warn('[Backend] Slow runtime status propagation', { phase, delayMs });
      }
    });
  }

  private apply(report: SidecarRuntimeStatus): void {
    const previousReport = this.report;
    this.report = report;
    const isReady = report.phase === 'ready';
    const isReconnected = isReady && this.hasBeenReady && previousReport?.phase !== 'ready';
    this.hasBeenReady ||= isReady;
    if (serializeStatus(previousReport) !== serializeStatus(report)) {
      console.info('[Backend] sidecar backend session status', {
        phase: report.phase,
        reasonCode: report.reasonCode,
        retryable: report.retryable,
        attempt: report.attempt,
        nextRetryAt: report.nextRetryAt,
        lastReadyAt: report.lastReadyAt,
        runtimeGeneration: report.runtimeGeneration,
      });
    }
    this.options.onChange(isReconnected);
  }
}

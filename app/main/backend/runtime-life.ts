import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import { messageOf } from '../../../base/common/message-of';
import { RetrySchedule } from '../../../base/node/retry-schedule';
import type { MissingLink } from '../../shared/channels/backend';
import { failureOf } from '../../shared/ipc-failure';
import type { RuntimeSessionIdentity } from './runtime-availability';

/** What each process of the agent runtime needs before it can work, in this order. */
export type Preparation = readonly {
  link: MissingLink['name'];
  /** The check fails once the process that this is for has gone. */
  bring: (assertCurrent: () => void) => Promise<void>;
}[];

export interface RuntimeLifeOptions {
  preparation: Preparation;
  isShuttingDown: () => boolean;
  /** How far the runtime is has changed. */
  onChange: (isReconnected: boolean) => void;
  onError: (error: Error) => void;
}

const SLOW_STATUS_MS = 100;

const whatMatters = (status: SidecarRuntimeStatus | null) =>
  JSON.stringify([
    status?.phase,
    status?.reasonCode,
    status?.attempt,
    status?.nextRetryAt,
    status?.runtimeGeneration,
  ]);

/**
 * How far the agent runtime has come. Each of its processes begins anew: it gets what it needs, for as
 * long as that takes, and then says itself how it stands with the cloud service.
 */
export class RuntimeLife {
  /** Moves with each life of the process: what was noted before is dropped. */
  private epoch = 0;
  private preparing: Promise<void> | null = null;
  /** How much of the preparation is done, and why the next step failed. */
  private brought = 0;
  private failure: string | null = null;
  private readonly retry = new RetrySchedule();
  /** Reports are applied one after the other. */
  private reports: Promise<unknown> = Promise.resolve();
  private report: SidecarRuntimeStatus | null = null;
  private hasBeenReady = false;

  constructor(private readonly options: RuntimeLifeOptions) {}

  getReport = (): SidecarRuntimeStatus | null => this.report;
  /** What the process has not been given yet. */
  getMissing(): MissingLink | null {
    const next = this.options.preparation[this.brought];
    return next
      ? { name: next.link, hasFailed: this.failure !== null, reason: this.failure }
      : null;
  }

  /** Of the last runtime that reported; null while it has no session. */
  getIdentity(): RuntimeSessionIdentity | null {
    const { runtimeId = '', runtimeGeneration = 0 } = this.report ?? {};
    return runtimeId && runtimeGeneration > 0 ? { runtimeId, generation: runtimeGeneration } : null;
  }

  /** The process is another one, or none. */
  begin(): void {
    this.epoch += 1;
    // The next process must not wait for what was meant for this one.
    this.preparing = null;
    this.brought = 0;
    this.failure = null;
    this.retry.reset();
    this.report = null;
  }

  async end(): Promise<void> {
    this.begin();
    await this.reports;
    this.hasBeenReady = false;
  }

  /** Until this process has all that it needs, which nothing else would bring, it is tried again. */
  prepare(): Promise<void> {
    if (this.preparing) return this.preparing;
    const { epoch } = this;
    const preparing = this.bringAll(epoch)
      .then(() => this.retry.reset())
      .catch((error) => {
        console.error('[Backend] failed to prepare the agent runtime', messageOf(error));
        if (this.epoch === epoch) {
          this.failure = failureOf(error, 'The agent runtime refuses.').error;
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

  private async bringAll(epoch: number): Promise<void> {
    const assertCurrent = () => {
      if (this.epoch !== epoch) throw new Error('The agent runtime has ended meanwhile.');
    };
    for (const { bring } of this.options.preparation.slice(this.brought)) {
      await bring(assertCurrent);
      assertCurrent();
      this.brought += 1;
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
    const before = this.report;
    this.report = report;
    const isReady = report.phase === 'ready';
    const isReconnected = isReady && this.hasBeenReady && before?.phase !== 'ready';
    this.hasBeenReady ||= isReady;
    if (whatMatters(before) !== whatMatters(report)) {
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

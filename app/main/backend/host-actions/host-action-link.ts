import {
  HostActionErrorCode,
  type HostActionRequest,
  type HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { getErrorMessage } from '../../../../base/common/message-of';
import type { RuntimeSessionIdentity } from '../runtime-availability';
import type { HostActionExecutor } from './handle-host-actions';
import {
  HostActionNatsSupervisor,
  type HostActionResponderStatus,
} from './host-action-nats-supervisor';
import { HostOperationQueue } from './host-operation-queue';
import type { RequestHostActionCredential } from './request-host-action-credential';

export interface HostActionLinkOptions {
  /** Requests credentials for the NATS server. Absent if host actions are disabled on this computer. */
  requestCredential?: RequestHostActionCredential;
  execute?: HostActionExecutor;
  /**
   * Returns null if the operation may run, or the response that rejects it. Returns a promise if the decision takes
   * time, for example because the user is asked.
   */
  admit?: (
    request: HostActionRequest,
    signal: AbortSignal,
  ) => Promise<HostActionResponse | null> | null;
  /** Returns whether the current runtime session is connected. */
  isConnected: () => boolean;
  onStatusChange: () => void;
}

const STOPPED: HostActionResponderStatus = {
  state: 'stopped',
  available: false,
  lastError: null,
  nextRetryAt: null,
};

/** Logs when the connection for host actions fails, is lost, or works again. */
function logChange(
  previousStatus: HostActionResponderStatus,
  status: HostActionResponderStatus,
): void {
  const { state, lastError, nextRetryAt } = status;
  const prefix = '[host-actions:nats] responder';
  if (state === 'retrying' && lastError !== previousStatus.lastError) {
    console.warn(`${prefix} unavailable; retry scheduled`, lastError, nextRetryAt);
  } else if (state === 'reconnecting' && previousStatus.state !== state) {
    console.warn('[host-actions:nats] connection lost; reconnecting');
  } else if (state === 'connected' && previousStatus.lastError) {
    console.info(`${prefix} reconnected`);
  }
}

/** Receives host actions for this computer while the agent runtime has a session with the cloud service. */
export class HostActionLink {
  private status: HostActionResponderStatus = { ...STOPPED, state: 'idle' };
  private identity: RuntimeSessionIdentity | null = null;
  private supervisor: HostActionNatsSupervisor | null = null;
  /** Aborted when the current runtime session ends. */
  private session = new AbortController();
  private readonly queue = new HostOperationQueue();
  private readonly stopping = new Set<Promise<void>>();

  constructor(private readonly options: HostActionLinkOptions) {}

  getStatus = (): HostActionResponderStatus => this.status;

  /** Starts receiving requests for the given runtime session, and stops receiving those for the previous one. */
  follow(identity: RuntimeSessionIdentity | null): void {
    const { requestCredential } = this.options;
    const isSame =
      identity?.runtimeId === this.identity?.runtimeId &&
      identity?.generation === this.identity?.generation;
    if (isSame) return;
    this.identity = identity;
    this.retire();
    if (!identity || !requestCredential) return;
    const supervisor: HostActionNatsSupervisor = new HostActionNatsSupervisor(identity, {
      requestCredential,
      execute: (request) => this.run(request, () => this.supervisor === supervisor),
      onStatusChange: (status) => {
        if (this.supervisor === supervisor) this.apply(status);
      },
    });
    this.supervisor = supervisor;
    // Ignores errors, because the supervisor reports them through its status and retries by itself.
    supervisor.start().catch(() => {});
  }

  /** Checks the connection immediately, or opens one if there is none. */
  async checkNow(): Promise<void> {
    await this.supervisor?.checkNow();
  }

  /** Stops receiving host actions, and waits for those that are still running. */
  async stop(): Promise<void> {
    this.follow(null);
    await Promise.all(this.stopping);
  }

  private retire(): void {
    this.session.abort();
    this.session = new AbortController();
    const { supervisor } = this;
    if (!supervisor) return;
    this.supervisor = null;
    this.apply(STOPPED);
    const stop = supervisor
      .stop()
      .catch((error) => console.warn('[host-actions:nats] cleanup failed:', getErrorMessage(error)))
      .finally(() => this.stopping.delete(stop));
    this.stopping.add(stop);
  }

  private apply(status: HostActionResponderStatus): void {
    logChange(this.status, status);
    this.status = status;
    this.options.onStatusChange();
  }

  private async run(
    request: HostActionRequest,
    isCurrent: () => boolean,
  ): Promise<HostActionResponse> {
    const admission = this.options.admit?.(request, this.session.signal);
    const refusal = admission && (await admission);
    if (refusal) return refusal;
    return this.queue.run(request, async () => {
      // Checks the session again, because it may have ended while the operation was waiting in the queue.
      if (!isCurrent() || this.isStale(request)) {
        const { STALE_RUNTIME } = HostActionErrorCode;
        return hostActionErrorResponse(request, STALE_RUNTIME, 'Host runtime is recovering.', {
          retryable: true,
        });
      }
      const { execute } = this.options;
      if (execute) return execute(request);
      return hostActionErrorResponse(
        request,
        HostActionErrorCode.UNSUPPORTED_ACTION,
        'Host operation executor is not configured.',
      );
    });
  }

  private isStale({ deadline, expectedRuntime }: HostActionRequest): boolean {
    return (
      !this.options.isConnected() ||
      (deadline !== undefined && deadline.getTime() <= Date.now()) ||
      !this.identity ||
      expectedRuntime?.runtimeId !== this.identity.runtimeId ||
      expectedRuntime.generation !== this.identity.generation
    );
  }
}

import {
  HostActionErrorCode,
  type HostActionRequest,
  type HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { messageOf } from '../../../../base/common/message-of';
import type { RuntimeSessionIdentity } from '../runtime-availability';
import type { HostActionExecutor } from './answer-host-actions';
import {
  HostActionNatsSupervisor,
  type HostActionResponderStatus,
} from './host-action-nats-supervisor';
import { HostOperationQueue } from './host-operation-queue';
import type { RequestHostActionCredential } from './request-host-action-credential';

export interface HostActionLinkOptions {
  /** Absent while this computer takes no operations. */
  requestCredential?: RequestHostActionCredential;
  execute?: HostActionExecutor;
  /**
   * Settles what an operation needs before its turn, such as the host's word: a refusal, or null for
   * "go on". It is null at once where nothing is needed.
   */
  admit?: (
    request: HostActionRequest,
    signal: AbortSignal,
  ) => Promise<HostActionResponse | null> | null;
  /** Whether the session that was followed last can work now. */
  isConnected: () => boolean;
  onStatusChange: () => void;
}

const STOPPED: HostActionResponderStatus = {
  state: 'stopped',
  available: false,
  lastError: null,
  nextRetryAt: null,
};

function logChange(before: HostActionResponderStatus, now: HostActionResponderStatus): void {
  const { state, lastError, nextRetryAt } = now;
  const say = (what: string) => `[host-actions:nats] ${what}`;
  if (state === 'retrying' && lastError !== before.lastError) {
    console.warn(say('responder unavailable; retry scheduled'), lastError, nextRetryAt);
  } else if (state === 'reconnecting' && before.state !== state) {
    console.warn(say('connection lost; reconnecting'));
  } else if (state === 'connected' && before.lastError) {
    console.info(say('responder reconnected'));
  }
}

/** Lets operations reach this computer for exactly as long as a session of the agent runtime lasts. */
export class HostActionLink {
  private status: HostActionResponderStatus = { ...STOPPED, state: 'idle' };
  private identity: RuntimeSessionIdentity | null = null;
  private supervisor: HostActionNatsSupervisor | null = null;
  /** Ends with the session that is followed. */
  private session = new AbortController();
  private readonly queue = new HostOperationQueue();
  private readonly stopping = new Set<Promise<void>>();

  constructor(private readonly options: HostActionLinkOptions) {}

  getStatus = (): HostActionResponderStatus => this.status;

  /** The session that operations are for now; null for none. */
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
    // It tells how it fares by its status, and tries again by itself.
    supervisor.start().catch(() => {});
  }

  /** After sleep, or because the user wants it: a missing connection is opened at once. */
  async checkNow(): Promise<void> {
    await this.supervisor?.checkNow();
  }

  /** Waits for what still runs. */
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
      .catch((error) => console.warn('[host-actions:nats] cleanup failed:', messageOf(error)))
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
      // The session may have ended while others had their turn.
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

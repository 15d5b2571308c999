import type { NatsConnection, Subscription } from 'nats';
import { withDeadline } from '../../../../base/common/deadline';
import { getErrorMessage } from '../../../../base/common/message-of';
import type { RuntimeSessionIdentity } from '../runtime-availability';
import { consumeHostActions, type HostActionExecutor } from './handle-host-actions';

/** The NATS queue group, which ensures that each request is delivered to only one subscriber. */
const HOST_ACTION_QUEUE_GROUP = 'host-action';
const OPERATION_DRAIN_TIMEOUT_MS = 185_000;
const SUBSCRIPTION_DRAIN_TIMEOUT_MS = 10_000;
const CLEANUP_TIMEOUT_MS = 3000;

export interface ResponderFacts {
  identity: RuntimeSessionIdentity;
  connection: NatsConnection;
  subject: string;
  /** Null for credentials that do not expire. */
  expiresAt: number | null;
}

/**
 * A connection that receives host actions, which are operations that the cloud service requests from this computer.
 * Each session of the agent runtime has its own connection.
 */
export class HostActionResponder {
  /** Whether new requests are accepted. */
  accepting = true;
  readonly connection: NatsConnection;
  readonly expiresAt: number | null;
  private readonly identity: RuntimeSessionIdentity;
  private readonly subscription: Subscription;
  private readonly consuming: Promise<void>;
  private lastOperationStartedAt: number | null = null;

  constructor(
    { identity, connection, subject, expiresAt }: ResponderFacts,
    execute: HostActionExecutor,
    isCurrent: () => boolean,
  ) {
    this.identity = identity;
    this.connection = connection;
    this.expiresAt = expiresAt;
    this.subscription = connection.subscribe(subject, { queue: HOST_ACTION_QUEUE_GROUP });
    this.consuming = consumeHostActions(
      execute,
      this.subscription,
      identity,
      () => this.accepting && !this.isExpired() && isCurrent(),
      () => {
        this.lastOperationStartedAt = Date.now();
      },
    ).catch((error) =>
      console.warn('[host-actions:nats] responder stopped:', getErrorMessage(error)),
    );
  }

  isExpired = (): boolean => this.expiresAt !== null && this.expiresAt <= Date.now();

  serves({ runtimeId, generation }: RuntimeSessionIdentity): boolean {
    const isSame = this.identity.runtimeId === runtimeId && this.identity.generation === generation;
    return this.accepting && isSame && !this.isExpired();
  }

  stopAccepting(): void {
    if (!this.accepting) return;
    this.accepting = false;
    this.subscription.unsubscribe();
  }

  /** Finishes the requests that have already been received, and then closes the connection. */
  async drain(signal: AbortSignal): Promise<void> {
    try {
      const timeoutMessage = 'Host-action subscription drain timed out';
      await withDeadline(
        () => this.subscription.drain(),
        SUBSCRIPTION_DRAIN_TIMEOUT_MS,
        timeoutMessage,
        signal,
      );
      await this.waitForOperations(signal);
      this.accepting = false;
      await this.connection.close();
    } catch {
      await this.close();
    }
  }

  /** Stops accepting requests, waits briefly for running operations, and closes the connection. */
  async close(): Promise<void> {
    this.stopAccepting();
    const finish = async () => {
      await this.consuming;
      await this.connection.drain();
    };
    await withDeadline(finish, CLEANUP_TIMEOUT_MS, 'Host-action cleanup timed out').catch(() =>
      this.connection.close().catch(() => {}),
    );
  }

  /** Waits until all operations have finished. Each new operation restarts the timeout. */
  private async waitForOperations(signal: AbortSignal): Promise<void> {
    for (let timeoutStart = this.lastOperationStartedAt ?? Date.now(); ; ) {
      const remainingMs = Math.max(1, timeoutStart + OPERATION_DRAIN_TIMEOUT_MS - Date.now());
      try {
        const operationTimeoutMessage = 'Host-action operation drain timed out';
        await withDeadline(() => this.consuming, remainingMs, operationTimeoutMessage, signal);
        return;
      } catch (error) {
        const latestStart = this.lastOperationStartedAt;
        if (signal.aborted || latestStart === null || latestStart <= timeoutStart) throw error;
        timeoutStart = latestStart;
      }
    }
  }
}

import type { ConnectionOptions, NatsConnection } from 'nats';
import { withDeadline } from '../../../../base/common/deadline';
import { messageOf } from '../../../../base/common/message-of';
import { jitteredRetryDelayMs, retryDelay } from '../../../../base/common/retry-delay';
import type { HostActionsState } from '../../../shared/channels/backend';
import type { RuntimeSessionIdentity } from '../runtime-availability';
import type { HostActionExecutor } from './answer-host-actions';
import { connectHostActionNats, type NatsDial } from './connect-host-action-nats';
import { ConnectionHealthMonitor } from './connection-health-monitor';
import {
  credentialExpiryTime,
  credentialRefreshDelay,
  normalizeNatsServers,
  validateCredentialIdentity,
} from './host-action-credential';
import { HostActionResponder } from './host-action-responder';
import type { RequestHostActionCredential } from './request-host-action-credential';

export interface HostActionResponderStatus {
  state: HostActionsState;
  /** A connection for this session takes requests. */
  available: boolean;
  lastError: string | null;
  nextRetryAt: string | null;
}

export interface SupervisorOptions {
  requestCredential: RequestHostActionCredential;
  execute: HostActionExecutor;
  onStatusChange: (status: HostActionResponderStatus) => void;
  connect?: NatsDial;
}

const STEP_TIMEOUT_MS = 10_000;
const LEAST_LIFETIME_MS = 11_000;
/** More is needed where a connection that still serves would be given up for it. */
const LEAST_LIFETIME_OF_SUCCESSOR_MS = 14_000;

/** The client is read when it is first needed. */
const dialNats: NatsDial = async (options) => (await import('nats')).connect(options);

async function connectionOptions(
  runtimeId: string,
  credentials: string,
): Promise<ConnectionOptions> {
  const { credsAuthenticator } = await import('nats');
  return {
    authenticator: credsAuthenticator(new TextEncoder().encode(credentials)),
    name: `vostrel-desktop-${runtimeId}`,
    timeout: STEP_TIMEOUT_MS,
    pingInterval: 6_000,
    maxPingOut: 2,
    // Each new connection has new credentials.
    reconnect: false,
  };
}

/**
 * Keeps the desktop within reach of host operations while one session of the agent runtime lasts,
 * however often it is refused: without it no agent can change a file. An old connection serves until
 * its successor does.
 */
export class HostActionNatsSupervisor {
  private status: HostActionResponderStatus = {
    state: 'idle',
    available: false,
    lastError: null,
    nextRetryAt: null,
  };
  private active: HostActionResponder | null = null;
  private readonly draining = new Set<Promise<void>>();
  private readonly health = new ConnectionHealthMonitor();
  private attempt: Promise<void> | null = null;
  /** Ends with the supervisor, and so does whatever still runs. */
  private readonly life = new AbortController();
  private checking: Promise<void> | null = null;
  private timer: NodeJS.Timeout | undefined;
  private failures = 0;

  constructor(
    private readonly identity: RuntimeSessionIdentity,
    private readonly options: SupervisorOptions,
  ) {}

  /** Connects, or renews the connection; whoever asks meanwhile waits for the same try. */
  start(): Promise<void> {
    if (this.life.signal.aborted) return Promise.resolve();
    if (!this.attempt) {
      clearTimeout(this.timer);
      this.attempt = this.connect(this.life.signal).finally(() => {
        this.attempt = null;
      });
    }
    return this.attempt;
  }

  /** The connection may be dead without knowing it, as after the computer's sleep. */
  checkNow(): Promise<void> {
    if (this.life.signal.aborted) return Promise.resolve();
    // It tells how it fares by its status.
    if (!this.active) return this.start().catch(() => {});
    this.checking ??= this.checkActive().finally(() => {
      this.checking = null;
    });
    return this.checking;
  }

  /** For good. */
  async stop(): Promise<void> {
    this.life.abort(new Error('Host-action connection stopped'));
    this.health.stop();
    clearTimeout(this.timer);
    this.active?.stopAccepting();
    this.report({ state: 'stopped' });
    await this.attempt?.catch(() => {});
    await this.active?.close();
    this.active = null;
    await Promise.all(this.draining);
  }

  private report(status: Partial<HostActionResponderStatus>): void {
    this.status = {
      ...this.status,
      available: false,
      lastError: null,
      nextRetryAt: null,
      ...status,
    };
    this.options.onStatusChange({ ...this.status });
  }

  private isServing = () => this.active?.serves(this.identity) ?? false;

  private async connect(signal: AbortSignal): Promise<void> {
    const { identity } = this;
    const isCurrent = () => !signal.aborted;
    const preserved = this.isServing() ? this.active : null;
    if (!preserved) {
      const lost = this.active;
      this.active = null;
      this.health.stop();
      await lost?.close();
      if (!isCurrent()) return;
    }
    const { lastError } = this.status;
    this.report({ state: 'connecting', available: preserved !== null, lastError });
    let connection: NatsConnection | undefined;
    let responder: HostActionResponder | undefined;
    try {
      const credential = await withDeadline(
        (ending) => this.options.requestCredential(identity.runtimeId, identity.generation, ending),
        STEP_TIMEOUT_MS,
        'Host-action credential request timed out',
        signal,
      );
      validateCredentialIdentity(credential, identity);
      const servers = normalizeNatsServers(credential.servers, credential.tlsHandshakeFirst);
      const expiresAt = credentialExpiryTime(credential.expiresAt);
      connection = await this.dial(servers, credential.credentials, signal);

      const left = expiresAt === null ? Number.POSITIVE_INFINITY : expiresAt - Date.now();
      const fail = (what: string) => new Error(`Host-action NATS credentials ${what}.`);
      if (left <= 0) throw fail('expired during connection setup');
      if (preserved && left <= LEAST_LIFETIME_OF_SUCCESSOR_MS) {
        throw fail('have insufficient lifetime for safe replacement');
      }
      if (left <= LEAST_LIFETIME_MS) throw fail('have insufficient usable lifetime');

      responder = new HostActionResponder(
        { identity, connection, subject: credential.subject, expiresAt },
        this.options.execute,
        isCurrent,
      );
      const subscribed = connection;
      await withDeadline(
        () => subscribed.flush(),
        STEP_TIMEOUT_MS,
        'Host-action subscription timed out',
        signal,
      );
      if (responder.isExpired()) throw fail('expired during subscription setup');
      this.promote(responder);
      if (preserved) this.beginDrain(preserved);
    } catch (error) {
      // It may be answering a request already.
      if (responder && isCurrent()) this.beginDrain(responder);
      else if (responder) await responder.close();
      else await connection?.close().catch(() => {});
      if (!isCurrent()) return;
      this.scheduleRetry(error);
      throw error;
    }
  }

  /** A connection that comes after the time is closed again. */
  private async dial(
    servers: ReturnType<typeof normalizeNatsServers>,
    credentials: string,
    signal: AbortSignal,
  ): Promise<NatsConnection> {
    const { connect = dialNats } = this.options;
    const options = await connectionOptions(this.identity.runtimeId, credentials);
    return withDeadline(
      (ending) => connectHostActionNats(servers, options, connect, ending),
      STEP_TIMEOUT_MS,
      'Host-action connection timed out',
      signal,
    );
  }

  private promote(responder: HostActionResponder): void {
    const { connection, expiresAt } = responder;
    this.active = responder;
    const lost = (error: Error) => {
      if (this.active !== responder || !responder.accepting) return;
      this.active = null;
      this.health.stop();
      responder.stopAccepting();
      this.scheduleRetry(error);
      void connection.close().catch(() => {});
    };
    void connection.closed().then((reason) => {
      lost(reason instanceof Error ? reason : new Error('Host-action NATS connection closed.'));
    });
    this.health.watch(connection, expiresAt, lost);
    this.failures = 0;
    this.report({ state: 'connected', available: true });
    clearTimeout(this.timer);
    const renewal = credentialRefreshDelay(expiresAt);
    if (renewal !== null) this.startIn(renewal);
  }

  private scheduleRetry(error: unknown): void {
    if (this.life.signal.aborted) return;
    this.failures += 1;
    const wait = jitteredRetryDelayMs(retryDelay(this.failures), Math.random);
    this.startIn(wait);
    this.report({
      state: 'retrying',
      available: this.isServing(),
      lastError: messageOf(error),
      nextRetryAt: new Date(Date.now() + wait).toISOString(),
    });
  }

  private startIn(milliseconds: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.start().catch(() => {}), milliseconds);
  }

  private beginDrain(responder: HostActionResponder): void {
    const drain = responder.drain(this.life.signal).finally(() => this.draining.delete(drain));
    this.draining.add(drain);
  }

  private async checkActive(): Promise<void> {
    const { active, status } = this;
    this.report({ ...status, state: 'reconnecting', available: false });
    const interim = this.status;
    await this.health.checkNow();
    // Whatever has changed meanwhile says more.
    if (this.active === active && this.status === interim) this.report(status);
  }
}

/*
 * Holds the NATS connection over which this computer receives host actions, and replaces it when
 * it fails or its credentials are due for renewal. An attempt requests a credential, dials a
 * server, subscribes through a responder, confirms the subscription, and then makes that responder
 * the active one. A failed attempt or a lost connection schedules another attempt, and a working
 * connection schedules its own renewal; both use the same timer. Progress is reported through a
 * status callback. Stopping is final: it aborts the work in progress, and a later start does
 * nothing.
 */
import type { ConnectionOptions, NatsConnection } from 'nats';
import { withDeadline } from '../../../../base/common/deadline';
import { getErrorMessage } from '../../../../base/common/message-of';
import { getRetryDelayMs, jitteredRetryDelayMs } from '../../../../base/common/retry-delay';
import type { HostActionsState } from '../../../shared/channels/backend';
import type { RuntimeSessionIdentity } from '../runtime-availability';
import { connectHostActionNats, type NatsDial } from './connect-host-action-nats';
import { ConnectionHealthMonitor } from './connection-health-monitor';
import type { HostActionExecutor } from './handle-host-actions';
import {
  credentialExpiryTime,
  credentialRefreshDelay,
  normalizeNatsServers,
  validateCredentialIdentity,
} from './host-action-credential';
import { HostActionResponder } from './host-action-responder';
import type { RequestHostActionCredential } from './request-host-action-credential';

/**
 * `state` and `available` vary independently. While a renewal is failing, the state is 'retrying',
 * but the old connection can still accept requests.
 */
export interface HostActionResponderStatus {
  state: HostActionsState;
  /**
   * Whether this computer currently accepts host actions, which are operations that the cloud service requests from it.
   */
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
/**
 * Credentials need more than this left after dialing. Exactly 11,000 ms is already too little,
 * because the comparison includes the limit.
 */
const MIN_LIFETIME_MS = 11_000;
/**
 * Stricter limit for a renewal, where a working connection would be given up. With 12 s left, a
 * first connection is accepted but a replacement is refused.
 */
const MIN_REPLACEMENT_LIFETIME_MS = 14_000;

/** Loads the NATS client only when it is first needed. */
const dialNats: NatsDial = async (options) => (await import('nats')).connect(options);

/** Returns the options for the NATS client's connection to the cloud service. */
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
    // Disables the client's own reconnecting. The supervisor reconnects instead, because each connection needs new
    // credentials.
    reconnect: false,
  };
}

/**
 * Keeps a connection for host actions open during one session of the agent runtime. Reconnects after every failure,
 * because agents can't change files without this connection. When the credentials are renewed, the old connection stays
 * in use until the new one works.
 */
export class HostActionNatsSupervisor {
  /**
   * Replaced by a new object on every report, so `checkActive` can tell by reference whether
   * anything was reported in the meantime.
   */
  private status: HostActionResponderStatus = {
    state: 'idle',
    available: false,
    lastError: null,
    nextRetryAt: null,
  };
  /**
   * May be set although its credentials have expired, so use `isServing` to find out whether it
   * still takes requests.
   */
  private active: HostActionResponder | null = null;
  /**
   * Responders that no longer become active but may still be finishing requests. `stop` waits for
   * them.
   */
  private readonly draining = new Set<Promise<void>>();
  private readonly health = new ConnectionHealthMonitor();
  private attempt: Promise<void> | null = null;
  /** Aborted when the supervisor stops, which cancels everything that is still in progress. */
  private readonly life = new AbortController();
  private checking: Promise<void> | null = null;
  /**
   * Shared by retries and renewals, so scheduling one cancels the other.
   */
  private timer: NodeJS.Timeout | undefined;
  /**
   * Failures since the last successful connection, which determine the retry delay.
   */
  private failures = 0;

  constructor(
    private readonly identity: RuntimeSessionIdentity,
    private readonly options: SupervisorOptions,
  ) {}

  /** Opens or renews the connection. Concurrent calls share one attempt. */
  start(): Promise<void> {
    if (this.life.signal.aborted) return Promise.resolve();
    if (!this.attempt) {
      clearTimeout(this.timer);
      // Cleared after success and failure alike, so that the next timer can start a new attempt. A
      // rejection reaches the callers after the retry has been scheduled.
      this.attempt = this.connect(this.life.signal).finally(() => {
        this.attempt = null;
      });
    }
    return this.attempt;
  }

  /**
   * Checks whether the connection still works, for example after the computer has slept. Opens one if there is
   * none.
   */
  checkNow(): Promise<void> {
    if (this.life.signal.aborted) return Promise.resolve();
    // If there is no active connection, starts one. Errors are ignored here, because `start` reports them in the
    // supervisor's status.
    if (!this.active) return this.start().catch(() => {});
    this.checking ??= this.checkActive().finally(() => {
      this.checking = null;
    });
    return this.checking;
  }

  /** Closes all connections permanently. */
  async stop(): Promise<void> {
    // Aborting comes first, so that a failure caused by stopping doesn't schedule a retry.
    this.life.abort(new Error('Host-action connection stopped'));
    this.health.stop();
    clearTimeout(this.timer);
    this.active?.stopAccepting();
    this.report({ state: 'stopped' });
    // The attempt may still change `active`, so it has to settle before `active` is read and
    // closed.
    await this.attempt?.catch(() => {});
    await this.active?.close();
    this.active = null;
    await Promise.all(this.draining);
  }

  /**
   * Fields that are not passed go back to their defaults. Reporting just a state therefore clears
   * the last error and marks the computer as unavailable.
   */
  private report(status: Partial<HostActionResponderStatus>): void {
    this.status = {
      ...this.status,
      available: false,
      lastError: null,
      nextRetryAt: null,
      ...status,
    };
    // Passes a copy, so that a listener can't modify the supervisor's own status.
    this.options.onStatusChange({ ...this.status });
  }

  private isServing = () => this.active?.serves(this.identity) ?? false;

  private async connect(signal: AbortSignal): Promise<void> {
    const { identity } = this;
    const isCurrent = () => !signal.aborted;
    // During a renewal, the working responder keeps serving until its successor is ready.
    // Otherwise there is nothing to preserve, and the remains are closed first.
    const previousResponder = this.isServing() ? this.active : null;
    if (!previousResponder) {
      const lostResponder = this.active;
      this.active = null;
      this.health.stop();
      await lostResponder?.close();
      if (!isCurrent()) return;
    }
    // Carried over because `report` would clear it. HostActionLink needs it to log that the
    // responder works again after an error.
    const { lastError } = this.status;
    this.report({ state: 'connecting', available: previousResponder !== null, lastError });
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

      // Measured after dialing, so the time spent connecting counts. Credentials without an expiry
      // time pass all the checks below.
      const remainingMs = expiresAt === null ? Number.POSITIVE_INFINITY : expiresAt - Date.now();
      const createCredentialError = (what: string) =>
        new Error(`Host-action NATS credentials ${what}.`);
      if (remainingMs <= 0) throw createCredentialError('expired during connection setup');
      if (previousResponder && remainingMs <= MIN_REPLACEMENT_LIFETIME_MS) {
        throw createCredentialError('have insufficient lifetime for safe replacement');
      }
      if (remainingMs <= MIN_LIFETIME_MS)
        throw createCredentialError('have insufficient usable lifetime');

      responder = new HostActionResponder(
        { identity, connection, subject: credential.subject, expiresAt },
        this.options.execute,
        isCurrent,
      );
      // A constant keeps its narrowed type inside the callback, unlike the `let` variable.
      const activeConnection = connection;
      // The constructor above has only sent the subscription. The flush completes once the server
      // has answered, which confirms that it has processed it.
      await withDeadline(
        () => activeConnection.flush(),
        STEP_TIMEOUT_MS,
        'Host-action subscription timed out',
        signal,
      );
      if (responder.isExpired()) throw createCredentialError('expired during subscription setup');
      // The new responder takes over before the old one drains, which avoids a gap. Meanwhile,
      // their shared queue group gives each request to one of them.
      this.promote(responder);
      if (previousResponder) this.beginDrain(previousResponder);
    } catch (error) {
      // A subscribed responder may already have received requests, so it is drained. After a stop
      // it is closed instead, and without a responder just the bare connection needs closing.
      if (responder && isCurrent()) this.beginDrain(responder);
      else if (responder) await responder.close();
      else await connection?.close().catch(() => {});
      if (!isCurrent()) return;
      this.scheduleRetry(error);
      throw error;
    }
  }

  /** Opens a connection, or throws an error after the timeout. If the connection is established later, closes it. */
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
    const handleLostConnection = (error: Error) => {
      // Both the health monitor and `closed()` can report the same loss, and `closed()` also
      // resolves after an intended close. Clearing `active` below makes the first report the one
      // that counts.
      if (this.active !== responder || !responder.accepting) return;
      this.active = null;
      this.health.stop();
      responder.stopAccepting();
      this.scheduleRetry(error);
      void connection.close().catch(() => {});
    };
    void connection.closed().then((reason) => {
      handleLostConnection(
        reason instanceof Error ? reason : new Error('Host-action NATS connection closed.'),
      );
    });
    this.health.watch(connection, expiresAt, handleLostConnection);
    this.failures = 0;
    this.report({ state: 'connected', available: true });
    // Needed for credentials that don't expire: no renewal is scheduled for them, so nothing else
    // would cancel an older timer.
    clearTimeout(this.timer);
    const renewalDelay = credentialRefreshDelay(expiresAt);
    if (renewalDelay !== null) this.startIn(renewalDelay);
  }

  private scheduleRetry(error: unknown): void {
    if (this.life.signal.aborted) return;
    this.failures += 1;
    const delay = jitteredRetryDelayMs(getRetryDelayMs(this.failures), Math.random);
    this.startIn(delay);
    // Comes after `startIn`, so the reported time belongs to a timer that is already running.
    // `available` stays true if a renewal failed while the old connection still serves.
    this.report({
      state: 'retrying',
      available: this.isServing(),
      lastError: getErrorMessage(error),
      nextRetryAt: new Date(Date.now() + delay).toISOString(),
    });
  }

  private startIn(milliseconds: number): void {
    clearTimeout(this.timer);
    // The rejection can be dropped, because `connect` has already reported it and scheduled the
    // next retry.
    this.timer = setTimeout(() => this.start().catch(() => {}), milliseconds);
  }

  private beginDrain(responder: HostActionResponder): void {
    const drain = responder.drain(this.life.signal).finally(() => this.draining.delete(drain));
    this.draining.add(drain);
  }

  private async checkActive(): Promise<void> {
    const { active, status } = this;
    this.report({ ...status, state: 'reconnecting', available: false });
    // Taken after the report above, so a different object after the check means that a loss or
    // renewal was reported. The saved status must not overwrite that newer one.
    const statusDuringCheck = this.status;
    await this.health.checkNow();
    if (this.active === active && this.status === statusDuringCheck) this.report(status);
  }
}

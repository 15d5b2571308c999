import { type ClientReadableStream, type ServiceError, status } from '@grpc/grpc-js';
import type { RuntimeEvent } from '../proto/generated/vostrel/local_runtime';
import { RestartBackoff } from './restart-backoff';
import { SidecarCalls } from './sidecar-calls';
import { SidecarCommandError, toSidecarError } from './sidecar-errors';
import { TIMED_OUT_PREFIX } from './sidecar-failure-messages';
import type { SidecarRuntimeStatus } from './sidecar-runtime-status';
import {
  type SidecarProcessConfig,
  type SidecarStatusSnapshot,
  SidecarSupervisor,
  type SupervisorEvents,
} from './sidecar-supervisor';

export interface SidecarClientConfig extends SidecarProcessConfig {
  startupTimeoutMs?: number;
  commandTimeoutMs?: number;
}

/** An event from the runtime's event stream. Its other properties depend on its type. */
export type SidecarEvent = { type?: unknown } & Record<string, unknown>;

export interface SidecarClientEvents extends SupervisorEvents {
  /** Emitted when the process is ready for calls. */
  localReady: [SidecarStatusSnapshot];
  runtimeStatus: [SidecarRuntimeStatus];
  permissionRequest: [SidecarEvent];
  desktopToolRequest: [SidecarEvent];
  desktopToolCancelled: [SidecarEvent];
  event: [SidecarEvent];
  eventStreamInterrupted: [];
  processRestartScheduled: [{ attempt: number; delayMs: number }];
}

const DEFAULT_STARTUP_TIMEOUT_MS = 5000;
const DEFAULT_COMMAND_TIMEOUT_MS = 5000;
const SHUTDOWN_COMMAND_TIMEOUT_MS = 500;
const LOCAL_RPC_HEALTH_INTERVAL_MS = 5000;
const SIDECAR_LOCAL_RPC_HEALTH_TIMEOUT_MS = 1500;
const SIDECAR_LOCAL_RPC_FAILURE_THRESHOLD = 3;
const SIDECAR_EVENT_STREAM_RECONNECT_BASE_DELAY_MS = 100;
const SIDECAR_EVENT_STREAM_RECONNECT_MAX_DELAY_MS = 5000;

const ROUTES = new Map<
  unknown,
  'permissionRequest' | 'desktopToolRequest' | 'desktopToolCancelled'
>([
  ['sidecar.permission_request', 'permissionRequest'],
  ['sidecar.desktop_tool_request', 'desktopToolRequest'],
  ['sidecar.desktop_tool_cancelled', 'desktopToolCancelled'],
]);

/** Runs the agent runtime: starts its process, receives its events, and restarts the process after a failure. */
export class SidecarClient extends SidecarCalls<SidecarClientEvents> {
  private readonly supervisor: SidecarSupervisor;
  private readonly startupTimeoutMs: number;
  private readonly restarts = new RestartBackoff();
  private connectPromise: Promise<void> | null = null;
  private eventStream: ClientReadableStream<RuntimeEvent> | null = null;
  private reconnectTimer: NodeJS.Timeout | null = null;
  private reconnectAttempts = 0;
  private healthTimer: NodeJS.Timeout | null = null;
  private failedHealthChecks = 0;
  private statusRefresh: Promise<void> | null = null;
  /** Whether the status may have changed while it was being read, and has to be read again. */
  private isStatusDirty = false;
  private recovery: Promise<void> | null = null;
  private restartTimer: NodeJS.Timeout | null = null;
  private stopping = false;

  constructor(private readonly config: SidecarClientConfig) {
    super(config.socketPath, config.commandTimeoutMs || DEFAULT_COMMAND_TIMEOUT_MS, () =>
      this.isReady(),
    );
    this.startupTimeoutMs = config.startupTimeoutMs || DEFAULT_STARTUP_TIMEOUT_MS;
    this.supervisor = new SidecarSupervisor(config);
    this.supervisor.on('status', (snapshot) => this.emit('status', snapshot));
    this.supervisor.on('sidecarLog', (chunk) => this.emit('sidecarLog', chunk));
    this.supervisor.on('sidecarLogEnd', () => this.emit('sidecarLogEnd'));
    this.supervisor.on('error', (error) => this.report(error));
    this.supervisor.on('exit', (exit) => {
      this.resetConnection();
      this.emit('exit', exit);
      this.scheduleProcessRestart();
    });
  }

  isReady = (): boolean => this.supervisor.isReady();
  getStatusSnapshot = (): SidecarStatusSnapshot => this.supervisor.getStatusSnapshot();

  connect(): Promise<void> {
    if (this.isReady()) return Promise.resolve();
    this.connectPromise ??= this.connectOnce().finally(() => {
      this.connectPromise = null;
    });
    return this.connectPromise;
  }

  /** Stops the process. It isn't restarted automatically until `recoverLocalProcess` is called. */
  async stop(): Promise<void> {
    this.stopping = true;
    this.projectPaths.stop();
    this.cancelRestart();
    this.stopHealthLoop();
    this.stopEventStream();
    await this.supervisor.stop(async () => {
      if (!this.client) return;
      await this.invoke('shutdown', {}, { timeoutMs: SHUTDOWN_COMMAND_TIMEOUT_MS });
    });
    this.closeClient();
  }

  /** Starts the process at the user's request, without the delay that earlier failures have caused. */
  async recoverLocalProcess(): Promise<void> {
    if (this.isReady()) return;
    this.stopping = false;
    this.projectPaths.resume();
    this.restarts.reset();
    this.cancelRestart();
    await this.connect();
  }

  /**
   * Reads the runtime's status and emits it. If `countsTowardHealth` is true and several of these reads fail in a row,
   * the runtime is restarted.
   */
  refreshOperationalStatus(countsTowardHealth = false): Promise<void> {
    if (this.statusRefresh) {
      if (!countsTowardHealth) this.isStatusDirty = true;
      return this.statusRefresh;
    }
    const refresh = async () => {
      let counts = countsTowardHealth;
      do {
        this.isStatusDirty = false;
        await this.refreshStatusOnce(counts);
        counts = false;
      } while (this.isStatusDirty && this.isReady() && !this.stopping);
    };
    this.statusRefresh = refresh().finally(() => {
      this.statusRefresh = null;
    });
    return this.statusRefresh;
  }

  private report(error: Error): void {
    if (this.listenerCount('error') > 0) this.emit('error', error);
  }

  private async connectOnce(): Promise<void> {
    if (!this.config.socketPath) throw new SidecarCommandError('Missing sidecar socket path');
    this.resetConnection();
    this.openClient(this.supervisor.callSecret);
    try {
      await this.supervisor.start(() => this.waitForReady());
    } catch (error) {
      this.resetConnection();
      this.scheduleProcessRestart();
      throw error;
    }
    this.restarts.noteReady();
    this.startEventStream();
    this.startHealthLoop();
    this.emit('localReady', this.getStatusSnapshot());
    void this.refreshOperationalStatus();
  }

  private async waitForReady(): Promise<void> {
    const { client, startupTimeoutMs } = this;
    if (!client) throw new SidecarCommandError('Sidecar runtime is not connected');
    await new Promise<void>((resolve, reject) => {
      client.waitForReady(Date.now() + startupTimeoutMs, (cause) => {
        if (!cause) return resolve();
        const message = `${TIMED_OUT_PREFIX} waiting for sidecar readiness after ${startupTimeoutMs}ms`;
        reject(new Error(message, { cause }));
      });
    });
    await this.invoke('getRuntimeStatus', {});
  }

  private resetConnection(): void {
    this.projectPaths.reset();
    this.stopHealthLoop();
    this.stopEventStream();
    this.closeClient();
  }

  private startEventStream(): void {
    if (this.eventStream || !this.client) return;
    const stream = this.client.watchEvents({});
    this.eventStream = stream;
    const interrupted = (error?: ServiceError) => {
      if (this.eventStream !== stream) return;
      this.eventStream = null;
      if (!this.isReady()) return;
      this.emit('eventStreamInterrupted');
      if (error && error.code !== status.CANCELLED) this.report(toSidecarError(error));
      this.scheduleEventStreamReconnect();
    };
    stream.on('data', ({ event }: RuntimeEvent) => {
      this.reconnectAttempts = 0;
      if (event && this.eventStream === stream) this.route(event);
    });
    stream.on('error', interrupted);
    stream.on('end', () => interrupted());
  }

  private route(event: SidecarEvent): void {
    this.emit(ROUTES.get(event.type) ?? 'event', event);
    if (event.type === 'sidecar.runtime_status') void this.refreshOperationalStatus();
  }

  private scheduleEventStreamReconnect(): void {
    if (this.reconnectTimer || !this.client || !this.isReady()) return;
    const delay = Math.min(
      SIDECAR_EVENT_STREAM_RECONNECT_BASE_DELAY_MS * 2 ** this.reconnectAttempts,
      SIDECAR_EVENT_STREAM_RECONNECT_MAX_DELAY_MS,
    );
    this.reconnectAttempts += 1;
    this.reconnectTimer = setTimeout(() => {
      this.reconnectTimer = null;
      if (this.isReady()) this.startEventStream();
    }, delay).unref();
  }

  private stopEventStream(): void {
    clearTimeout(this.reconnectTimer ?? undefined);
    this.reconnectTimer = null;
    this.reconnectAttempts = 0;
    const stream = this.eventStream;
    this.eventStream = null;
    stream?.cancel();
  }

  private startHealthLoop(): void {
    this.stopHealthLoop();
    this.healthTimer = setInterval(() => {
      void this.refreshOperationalStatus(true);
    }, LOCAL_RPC_HEALTH_INTERVAL_MS).unref();
  }

  private stopHealthLoop(): void {
    clearInterval(this.healthTimer ?? undefined);
    this.healthTimer = null;
    this.failedHealthChecks = 0;
  }

  private async refreshStatusOnce(countsTowardHealth: boolean): Promise<void> {
    const { client } = this;
    const isCurrent = () => this.client === client && this.isReady() && !this.stopping;
    try {
      const operationalStatus = await this.getOperationalStatus(
        SIDECAR_LOCAL_RPC_HEALTH_TIMEOUT_MS,
      );
      if (!isCurrent()) return;
      this.failedHealthChecks = 0;
      this.emit('runtimeStatus', operationalStatus);
    } catch (error) {
      if (!isCurrent()) return;
      this.report(error as Error);
      if (!countsTowardHealth) return;
      this.failedHealthChecks += 1;
      if (this.failedHealthChecks < SIDECAR_LOCAL_RPC_FAILURE_THRESHOLD) return;
      this.failedHealthChecks = 0;
      void this.recoverFromLocalRpcFailure();
    }
  }

  /**
   * Kills and restarts a process that no longer responds. It isn't asked to shut down first, because it wouldn't
   * respond to this request either.
   */
  private recoverFromLocalRpcFailure(): Promise<void> {
    if (this.stopping || !this.isReady()) return Promise.resolve();
    const recover = async () => {
      this.resetConnection();
      await this.supervisor.stop(async () => {});
      this.scheduleProcessRestart();
    };
    this.recovery ??= recover().finally(() => {
      this.recovery = null;
    });
    return this.recovery;
  }

  private scheduleProcessRestart(): void {
    if (this.stopping || this.restartTimer || this.isReady()) return;
    const restart = this.restarts.next();
    this.emit('processRestartScheduled', restart);
    this.restartTimer = setTimeout(() => {
      this.restartTimer = null;
      // Ignores errors, because `connect` schedules the next restart itself.
      if (!this.stopping && !this.isReady()) this.connect().catch(() => {});
    }, restart.delayMs).unref();
  }

  private cancelRestart(): void {
    clearTimeout(this.restartTimer ?? undefined);
    this.restartTimer = null;
  }
}

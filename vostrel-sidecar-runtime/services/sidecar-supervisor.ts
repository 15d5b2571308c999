import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type { Writable } from 'node:stream';
import { getErrorMessage } from '../../base/common/message-of';
import { CALL_SECRET_DESCRIPTOR } from './call-secret';
import { SIDECAR_EXITED_PREFIX } from './sidecar-failure-messages';
import { removeStaleUnixSocket } from './stale-socket';

export type SidecarProcessStatus = 'stopped' | 'starting' | 'ready' | 'error';

export interface SidecarProcessConfig {
  command: string;
  args: readonly string[];
  /** Environment variables for the process, in addition to those that it inherits. */
  env: Readonly<Record<string, string>>;
  socketPath: string;
}

export interface SidecarStatusSnapshot {
  status: SidecarProcessStatus;
  socketPath: string;
  pid: number | null;
  /** The reason why the last process ended or failed to start. It is null once a process is ready. */
  lastError: string | null;
}

export interface SidecarLogChunk {
  stream: 'stdout' | 'stderr';
  chunk: Buffer;
  /** Milliseconds since the epoch. */
  capturedAt: number;
}

export interface SidecarExit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

export interface SupervisorEvents {
  status: [SidecarStatusSnapshot];
  sidecarLog: [SidecarLogChunk];
  sidecarLogEnd: [];
  exit: [SidecarExit];
  error: [Error];
}

const SIDECAR_PROCESS_EXIT_GRACE_MS = 750;
const RECENT_STDERR_LENGTH = 2000;

const createCancellationError = () => new Error('Sidecar startup was cancelled by shutdown.');
const hasEnded = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null;

async function waitForExit(child: ChildProcess, limitMs?: number): Promise<void> {
  if (hasEnded(child)) return;
  const signal = limitMs === undefined ? undefined : AbortSignal.timeout(limitMs);
  await once(child, 'exit', { signal }).catch(() => {});
}

/**
 * Starts and stops the process of the agent runtime. The caller passes the functions that depend on the process's
 * protocol: one waits until the process is ready, and the other asks it to shut down.
 */
export class SidecarSupervisor extends EventEmitter<SupervisorEvents> {
  /** The secret that each call to the process must contain. */
  readonly callSecret = randomBytes(32).toString('base64url');
  private process: ChildProcess | null = null;
  private startPromise: Promise<void> | null = null;
  private status: SidecarProcessStatus = 'stopped';
  private lastError: string | null = null;
  private recentStderr = '';
  /** Incremented by each start and each stop, so that a start can detect that it has been canceled. */
  private processEpoch = 0;
  private readonly expectedExits = new WeakSet<ChildProcess>();
  /** Processes that didn't become ready and are being stopped. No new process is started before they have exited. */
  private readonly retired = new WeakSet<ChildProcess>();

  constructor(private readonly config: SidecarProcessConfig) {
    super();
  }

  isReady = (): boolean => this.status === 'ready';

  getStatusSnapshot(): SidecarStatusSnapshot {
    return {
      status: this.status,
      socketPath: this.config.socketPath,
      pid: this.process?.pid ?? null,
      lastError: this.lastError,
    };
  }

  /**
   * Starts the process and waits until it is ready. If a start is already in progress, waits for that start instead.
   */
  start(waitForReady: () => Promise<void>): Promise<void> {
    if (this.isReady()) return Promise.resolve();
    if (this.startPromise) return this.startPromise;
    const starting = this.startOnce(waitForReady).finally(() => {
      if (this.startPromise === starting) this.startPromise = null;
    });
    this.startPromise = starting;
    return starting;
  }

  /**
   * Asks the process to shut down. If it doesn't exit in time, sends SIGTERM and then SIGKILL. Never throws an error.
   */
  async stop(shutdown: () => Promise<unknown>): Promise<void> {
    this.processEpoch += 1;
    const child = this.process;
    if (!child) {
      this.setStatus('stopped', 'shutdown_without_process');
      return;
    }
    this.expectedExits.add(child);
    await shutdown().catch(() => {});
    const isGone = () => this.process !== child || hasEnded(child);
    for (const signal of [null, 'SIGTERM', 'SIGKILL'] as const) {
      if (isGone()) break;
      if (signal) child.kill(signal);
      await waitForExit(child, SIDECAR_PROCESS_EXIT_GRACE_MS);
    }
    if (this.process === child) this.process = null;
    this.setStatus('stopped', 'shutdown_complete');
  }

  private async startOnce(waitForReady: () => Promise<void>): Promise<void> {
    if (this.process) throw new Error('Cannot start sidecar while another child is active.');
    this.recentStderr = '';
    this.processEpoch += 1;
    const epoch = this.processEpoch;
    const isOvertaken = () => this.processEpoch !== epoch;
    this.setStatus('starting', 'spawn_requested', this.lastError);
    let started: ReturnType<SidecarSupervisor['spawnChild']>;
    try {
      await removeStaleUnixSocket(this.config.socketPath);
      if (isOvertaken()) throw createCancellationError();
      started = this.spawnChild();
    } catch (error) {
      if (!isOvertaken()) this.setStatus('error', 'start_refused', getErrorMessage(error));
      throw error;
    }
    const { child, ended } = started;
    const probe = waitForReady().then(
      () => null,
      (error: unknown) => (error instanceof Error ? error : new Error(String(error))),
    );
    const failure = await Promise.race([ended.then((error) => Promise.reject(error)), probe]);
    if (!failure) {
      if (this.process !== child || isOvertaken()) throw createCancellationError();
      this.setStatus('ready', 'local_rpc_ready');
      return;
    }
    await this.endUnreadyProcess(child);
    if (!isOvertaken()) this.setStatus('error', 'local_rpc_bootstrap_failed', failure.message);
    throw failure;
  }

  /** Starts the process. `ended` resolves with the reason when the process has ended or couldn't be started. */
  private spawnChild(): { child: ChildProcess; ended: Promise<Error> } {
    const { command, args, env, socketPath } = this.config;
    const child = spawn(command, args, {
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, ...env, VOSTREL_SIDECAR_SOCKET_PATH: socketPath },
      // Creates a process group, so that Ctrl-C in the terminal reaches only the start script.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.process = child;
    const ended = new Promise<Error>((resolve) => {
      child.on('error', (error) => {
        resolve(error);
        if (this.process !== child) return;
        this.process = null;
        this.setStatus('error', 'spawn_error', error.message);
        if (this.listenerCount('error') > 0) this.emit('error', error);
      });
      child.once('exit', (code, signal) => resolve(this.childExited(child, { code, signal })));
    });
    // `stdio` is missing if the process couldn't be started, for example because too many files are open.
    const secretPipe = child.stdio?.[CALL_SECRET_DESCRIPTOR] as Writable | undefined;
    // Ignores errors here. They mean that the process has ended, which its own events report.
    secretPipe?.on('error', () => {}).end(this.callSecret);
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.on('data', (chunk: Buffer) => {
        if (stream === 'stderr') {
          this.recentStderr = (this.recentStderr + chunk).slice(-RECENT_STDERR_LENGTH);
        }
        this.emit('sidecarLog', { stream, chunk, capturedAt: Date.now() });
      });
    }
    return { child, ended };
  }

  private childExited(child: ChildProcess, exit: SidecarExit): Error {
    if (this.process !== child) return createCancellationError();
    this.process = null;
    if (this.retired.has(child)) {
      this.emit('sidecarLogEnd');
      return createCancellationError();
    }
    if (this.expectedExits.has(child)) {
      this.setStatus('stopped', 'expected_exit');
      this.emit('exit', exit);
      return createCancellationError();
    }
    const stderrText = this.recentStderr.trim();
    const message = `${SIDECAR_EXITED_PREFIX} ${exit.code}${stderrText && `: ${stderrText}`}`;
    this.setStatus('error', 'unexpected_exit', message);
    this.emit('exit', exit);
    return new Error(message);
  }

  private async endUnreadyProcess(child: ChildProcess): Promise<void> {
    if (hasEnded(child)) return;
    this.retired.add(child);
    child.kill('SIGTERM');
    await waitForExit(child, SIDECAR_PROCESS_EXIT_GRACE_MS);
    if (hasEnded(child)) return;
    child.kill('SIGKILL');
    // Waits until the process has exited, because it may still use the socket.
    await waitForExit(child);
  }

  private setStatus(status: SidecarProcessStatus, reason: string, error: string | null = null) {
    const from = this.status;
    this.status = status;
    this.lastError = error;
    console.info('[SidecarSupervisor] process transition', {
      processEpoch: this.processEpoch,
      pid: this.process?.pid ?? null,
      from,
      to: status,
      reason,
    });
    this.emit('status', this.getStatusSnapshot());
  }
}

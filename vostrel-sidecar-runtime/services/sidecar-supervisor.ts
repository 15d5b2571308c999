import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type { Writable } from 'node:stream';
import { messageOf } from '../../base/common/message-of';
import { CALL_SECRET_DESCRIPTOR } from './call-secret';
import { EXITED } from './sidecar-failures';
import { removeStaleUnixSocket } from './stale-socket';

export type SidecarProcessStatus = 'stopped' | 'starting' | 'ready' | 'error';

export interface SidecarProcessConfig {
  command: string;
  args: readonly string[];
  /** Laid over this process's own environment. */
  env: Readonly<Record<string, string>>;
  socketPath: string;
}

export interface SidecarStatusSnapshot {
  status: SidecarProcessStatus;
  socketPath: string;
  pid: number | null;
  /** Why the last process ended or never started; null once one is ready. */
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

const cancelled = () => new Error('Sidecar startup was cancelled by shutdown.');
const hasEnded = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null;

async function waitForExit(child: ChildProcess, limitMs?: number): Promise<void> {
  if (hasEnded(child)) return;
  const signal = limitMs === undefined ? undefined : AbortSignal.timeout(limitMs);
  await once(child, 'exit', { signal }).catch(() => {});
}

/**
 * Owns the one process of the agent runtime. What it speaks is its owner's concern: the owner brings
 * the probe that tells when the process is ready, and the polite request to end.
 */
export class SidecarSupervisor extends EventEmitter<SupervisorEvents> {
  /** Only who shows it may call the process. */
  readonly callSecret = randomBytes(32).toString('base64url');
  private process: ChildProcess | null = null;
  private startPromise: Promise<void> | null = null;
  private status: SidecarProcessStatus = 'stopped';
  private lastError: string | null = null;
  private recentStderr = '';
  /** Moves with each start and each stop, so that a start learns when it was overtaken. */
  private processEpoch = 0;
  private readonly expectedExits = new WeakSet<ChildProcess>();
  /** They never became ready, and stay the current process until they are gone. */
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

  /** Everybody who asks meanwhile shares the start. */
  start(waitForReady: () => Promise<void>): Promise<void> {
    if (this.isReady()) return Promise.resolve();
    if (this.startPromise) return this.startPromise;
    const starting = this.startOnce(waitForReady).finally(() => {
      if (this.startPromise === starting) this.startPromise = null;
    });
    this.startPromise = starting;
    return starting;
  }

  /** Asks, then sends the signals, one after the other. It never fails. */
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
      if (isOvertaken()) throw cancelled();
      started = this.spawnChild();
    } catch (error) {
      if (!isOvertaken()) this.setStatus('error', 'start_refused', messageOf(error));
      throw error;
    }
    const { child, ended } = started;
    const probe = waitForReady().then(
      () => null,
      (error: unknown) => (error instanceof Error ? error : new Error(String(error))),
    );
    const failure = await Promise.race([ended.then((error) => Promise.reject(error)), probe]);
    if (!failure) {
      if (this.process !== child || isOvertaken()) throw cancelled();
      this.setStatus('ready', 'local_rpc_ready');
      return;
    }
    await this.retire(child);
    if (!isOvertaken()) this.setStatus('error', 'local_rpc_bootstrap_failed', failure.message);
    throw failure;
  }

  /** `ended` settles with the words for a start that the process did not live to see. */
  private spawnChild(): { child: ChildProcess; ended: Promise<Error> } {
    const { command, args, env, socketPath } = this.config;
    const child = spawn(command, args, {
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, ...env, VOSTREL_SIDECAR_SOCKET_PATH: socketPath },
      // Ctrl-C in the terminal is for the start script alone.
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
    // Where the system has no descriptors left, the process has no pipes at all.
    const secretPipe = child.stdio?.[CALL_SECRET_DESCRIPTOR] as Writable | undefined;
    // A process that could not start, or ends at once, says so itself.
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
    if (this.process !== child) return cancelled();
    this.process = null;
    if (this.retired.has(child)) {
      this.emit('sidecarLogEnd');
      return cancelled();
    }
    if (this.expectedExits.has(child)) {
      this.setStatus('stopped', 'expected_exit');
      this.emit('exit', exit);
      return cancelled();
    }
    const words = this.recentStderr.trim();
    const message = `${EXITED} ${exit.code}${words && `: ${words}`}`;
    this.setStatus('error', 'unexpected_exit', message);
    this.emit('exit', exit);
    return new Error(message);
  }

  private async retire(child: ChildProcess): Promise<void> {
    if (hasEnded(child)) return;
    this.retired.add(child);
    child.kill('SIGTERM');
    await waitForExit(child, SIDECAR_PROCESS_EXIT_GRACE_MS);
    if (hasEnded(child)) return;
    child.kill('SIGKILL');
    // Until it is gone it may hold the socket.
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

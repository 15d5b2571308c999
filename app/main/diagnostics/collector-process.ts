import { type ChildProcess, spawn } from 'node:child_process';
import { withDeadline } from '../../../base/common/deadline';
import type { Environment } from '../../../base/common/setting-names';
import type { ShellApplication } from '../../shell';

const STOP_TIMEOUT_MS = 5000;

/** The only environment variables that the collector inherits, because it must not see other settings of the user. */
const INHERITED_VARIABLES = ['HOME', 'LANG', 'PATH', 'TMPDIR', 'SYSTEMROOT'];

export interface CollectorSettings {
  logFolder: string;
  storageFolder: string;
  relayPort: number;
  relayToken: string;
  expiresAt: number;
}

/**
 * The child process that removes secrets from the logs and combines them into batches, while the user allows sharing
 * them.
 */
export class CollectorProcess {
  private readonly child: ChildProcess;
  /** Resolves when the process has ended, or couldn't be started. */
  readonly ended: Promise<void>;
  private hasEnded = false;

  constructor(
    script: string,
    { executable, environment }: ReturnType<ShellApplication['scriptRuntime']>,
    order: CollectorSettings,
    env: Environment = process.env,
  ) {
    const inherited = INHERITED_VARIABLES.flatMap((name) => (env[name] ? [[name, env[name]]] : []));
    this.child = spawn(executable, [script], {
      env: {
        ...Object.fromEntries(inherited),
        ...environment,
        DIAG_LOG_DIR: order.logFolder,
        DIAG_STORAGE_DIR: order.storageFolder,
        DIAG_UPLOAD_URL: `http://127.0.0.1:${order.relayPort}/v1/logs`,
        DIAG_RELAY_TOKEN: order.relayToken,
        DIAG_BATCH_FLUSH_TIMEOUT: '60s',
        DIAG_PROOF_EXPIRES_AT: String(order.expiresAt),
      },
      // The collector ends when this IPC channel closes, so it never runs longer than the main process.
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.ended = new Promise<void>((resolve) => {
      this.child.once('exit', () => resolve());
      this.child.once('error', () => resolve());
    }).then(() => {
      this.hasEnded = true;
    });
  }

  renew(expiresAt: number): void {
    if (this.child.connected) this.child.send({ expiresAt }, () => {});
  }

  async stop(timeoutMs = STOP_TIMEOUT_MS): Promise<void> {
    if (this.hasEnded) return;
    this.child.kill('SIGTERM');
    await withDeadline(() => this.ended, timeoutMs, 'deaf').catch(() => this.kill());
    await this.ended;
  }

  private kill(): void {
    const { pid } = this.child;
    try {
      if (pid && process.platform !== 'win32') process.kill(-pid, 'SIGKILL');
      else this.child.kill('SIGKILL');
    } catch {}
  }
}

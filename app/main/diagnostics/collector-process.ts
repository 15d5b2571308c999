import { type ChildProcess, spawn } from 'node:child_process';
import { withDeadline } from '../../../base/common/deadline';
import type { Environment } from '../../../base/common/setting-names';
import type { ShellApplication } from '../../shell';

const PATIENCE_MS = 5000;

/** The collector reads what users allowed it to: it gets nothing else of the user's settings. */
const PASSED_ON = ['HOME', 'LANG', 'PATH', 'TMPDIR', 'SYSTEMROOT'];

export interface CollectorOrder {
  logFolder: string;
  storageFolder: string;
  relayPort: number;
  relayToken: string;
  expiresAt: number;
}

/** The process that cleans and batches the logs of one grant. */
export class CollectorProcess {
  private readonly child: ChildProcess;
  /** Settles when the process is gone or never came to be. */
  readonly ended: Promise<void>;
  private hasEnded = false;

  constructor(
    script: string,
    { executable, environment }: ReturnType<ShellApplication['scriptRuntime']>,
    order: CollectorOrder,
    env: Environment = process.env,
  ) {
    const passedOn = PASSED_ON.flatMap((name) => (env[name] ? [[name, env[name]]] : []));
    this.child = spawn(executable, [script], {
      env: {
        ...Object.fromEntries(passedOn),
        ...environment,
        DIAG_LOG_DIR: order.logFolder,
        DIAG_STORAGE_DIR: order.storageFolder,
        DIAG_UPLOAD_URL: `http://127.0.0.1:${order.relayPort}/v1/logs`,
        DIAG_RELAY_TOKEN: order.relayToken,
        DIAG_BATCH_FLUSH_TIMEOUT: '60s',
        DIAG_PROOF_EXPIRES_AT: String(order.expiresAt),
      },
      // It ends when the message channel closes, however we end.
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

  async stop(patienceMs = PATIENCE_MS): Promise<void> {
    if (this.hasEnded) return;
    this.child.kill('SIGTERM');
    await withDeadline(() => this.ended, patienceMs, 'deaf').catch(() => this.kill());
    await this.ended;
  }

  private kill(): void {
    const { pid } = this.child;
    try {
      if (pid && process.platform !== 'win32') process.kill(-pid, 'SIGKILL');
      else this.child.kill('SIGKILL');
    } catch {
      // Gone already.
    }
  }
}

import { getProcessTree } from '../../../base/node/process-tree';
import { listProcesses } from '../../../base/node/processes';

/**
 * The share of processor time below which a program counts as idle. Even programs that wake up once a second use less.
 */
const WAITING_SHARE = 0.005;

/** Measures how long a program and its child processes have neither printed anything nor used the processor. */
export class IdleTimer {
  private idleSince = performance.now();
  private processorMs = Number.NaN;

  constructor(private readonly pid: number | undefined) {}

  noteOutput(): void {
    this.idleSince = performance.now();
  }

  /** Returns whether the program has been idle for this time. */
  async isIdleFor(milliseconds: number): Promise<boolean> {
    const processes = await listProcesses().catch(() => null);
    const tree = processes && this.pid ? getProcessTree(this.pid, processes) : [];
    const processorMs = tree.reduce((sum, process) => sum + process.processorMs, 0);
    const isWaiting = Math.abs(processorMs - this.processorMs) <= milliseconds * WAITING_SHARE;
    if (tree.length > 0 && isWaiting) return performance.now() - this.idleSince >= milliseconds;
    this.idleSince = performance.now();
    this.processorMs = processorMs;
    return false;
  }
}

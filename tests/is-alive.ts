import { existsSync, readFileSync } from 'node:fs';

/** Ended processes whose parent is gone can stay listed where nobody collects them. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    const stat = `/proc/${pid}/stat`;
    return !existsSync(stat) || !/\) Z /.test(readFileSync(stat, 'utf8'));
  } catch {
    return false;
  }
}

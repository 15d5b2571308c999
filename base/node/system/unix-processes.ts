import type { ChildProcess } from 'node:child_process';
import { isAlive } from '../is-alive';
import { endProcessTree } from '../process-tree';
import { hasExited, type OperatingSystem, type PreviewListener } from './operating-system';

type Unix = Pick<OperatingSystem, 'ownsListeners' | 'terminatePreviewProcessTree'>;

/** `parentOf` answers 0 for a process of which nothing is known. */
export function unixProcesses(parentOf: (pid: number) => Promise<number>): Unix {
  const isOf = async (leader: number, { pid, group }: PreviewListener): Promise<boolean> => {
    if (pid === 0) return false;
    if (pid === leader || group === leader) return true;
    const seen = new Set<number>();
    for (let current = pid; current > 1 && !seen.has(current); ) {
      seen.add(current);
      current = await parentOf(current);
      if (current === leader) return true;
    }
    return false;
  };
  return {
    async ownsListeners(leader, listeners) {
      for (const listener of listeners) if (!(await isOf(leader, listener))) return false;
      return true;
    },
    async terminatePreviewProcessTree(child: ChildProcess, graceMs) {
      const { pid } = child;
      if (!pid) return;
      // The system gives the number to somebody else only when nothing is left of the child's group.
      if (hasExited(child) && isAlive(pid)) return;
      if (await endProcessTree(pid, null, graceMs)) return;
      throw new Error(`Preview process group ${pid} remained alive after SIGKILL.`);
    },
  };
}

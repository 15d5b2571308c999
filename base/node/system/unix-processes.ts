import type { ChildProcess } from 'node:child_process';
import { isProcessAlive } from '../is-alive';
import { endProcessTree } from '../process-tree';
import { hasExited, type PreviewListener, type PreviewProcessManager } from './operating-system';

type UnixFunctions = Pick<PreviewProcessManager, 'ownsListeners' | 'terminatePreviewProcessTree'>;

export function createUnixProcessManager(
  getParentId: (pid: number) => Promise<number>,
): UnixFunctions {
  const isInProcessTree = async (
    leader: number,
    { pid, group }: PreviewListener,
  ): Promise<boolean> => {
    if (pid === 0) return false;
    if (pid === leader || group === leader) return true;
    const visited = new Set<number>();
    let ancestor = pid;
    while (ancestor > 1 && !visited.has(ancestor)) {
      visited.add(ancestor);
      ancestor = await getParentId(ancestor);
      if (ancestor === leader) return true;
    }
    return false;
  };
  return {
    async ownsListeners(leader, listeners) {
      for (const listener of listeners) {
        if (!(await isInProcessTree(leader, listener))) return false;
      }
      return true;
    },
    async terminatePreviewProcessTree(child: ChildProcess, graceMs) {
      const { pid } = child;
      if (!pid) return;
      // If the child has exited, a running process with its ID is a different process. The system reuses the ID only
      // after the child's whole process group has ended, so there is nothing left to terminate.
      if (hasExited(child) && isProcessAlive(pid)) return;
      if (await endProcessTree(pid, null, graceMs)) return;
      throw new Error(`Preview process group ${pid} remained alive after SIGKILL.`);
    },
  };
}

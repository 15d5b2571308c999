/*
 * Rejects an app if its process or a descendant has `next dev` in its command. The whole tree is
 * searched because a start script can launch the program through other processes.
 */
import { getProcessTree } from '../../../base/node/process-tree';
import { listProcesses } from '../../../base/node/processes';
import { createPreviewProcessManager } from '../../../base/node/system/create-operating-system';

const system = createPreviewProcessManager();

export async function assertPublishedAppDoesNotRunNextDev(
  appProcessId: number | undefined,
): Promise<void> {
  // Without a process ID, the tree is empty and the check passes.
  const tree = appProcessId
    ? getProcessTree(appProcessId, await listProcesses().catch(() => []))
    : [];
  const programs = await Promise.all(tree.map((one) => system.previewProcess(one.pid)));
  if (!programs.some((program) => /\bnext dev\b/.test(program?.command ?? ''))) return;
  throw new Error(
    'The "start" script runs “next dev”, which is only for development and would show visitors the app’s source code. Change it to “next start”.',
  );
}

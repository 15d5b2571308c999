import { createPreviewProcessManager } from '../../../base/node/system/create-operating-system';

const system = createPreviewProcessManager();

/** Returns the ports on which a process and its descendants listen. */
export async function getPortsOfProcessTree(pid: number | undefined): Promise<number[]> {
  if (!pid) return [];
  const listeners = await system.previewListeners().catch(() => []);
  const ports = new Set<number>();
  for (const listener of listeners) {
    if (await system.ownsListeners(pid, [listener])) ports.add(listener.port);
  }
  return [...ports];
}

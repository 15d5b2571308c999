import { createOperatingSystem } from '../../../base/node/system/create-operating-system';

const system = createOperatingSystem();

/** Returns the ports on which a process and its descendants listen. */
export async function portsOf(pid: number | undefined): Promise<number[]> {
  if (!pid) return [];
  const listeners = await system.previewListeners().catch(() => []);
  const ports = new Set<number>();
  for (const listener of listeners) {
    if (await system.ownsListeners(pid, [listener])) ports.add(listener.port);
  }
  return [...ports];
}

import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { listProcesses, type ProcessIdentity } from './processes';

/**
 * Whether a process was started with this variable; null while it is just starting, and has none at all.
 * Only Linux tells; elsewhere a process is lost that leaves both its group and the parents by which it is
 * known.
 */
function hasVariable(pid: number, variable: string): boolean | null {
  try {
    const environment = readFileSync(`/proc/${pid}/environ`, 'utf8');
    return environment === '' ? null : environment.split('\0').includes(variable);
  } catch {
    return false;
  }
}

/** The members of the leader's process group and all their descendants, also those in other groups. */
export function treeOf(leader: number, processes: ProcessIdentity[]): ProcessIdentity[] {
  const members = new Set([leader]);
  for (const { pid, group } of processes) if (group === leader) members.add(pid);
  for (let size = 0; size < members.size; ) {
    size = members.size;
    for (const { pid, parent } of processes) if (members.has(parent)) members.add(pid);
  }
  return processes.filter(({ pid }) => members.has(pid));
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // Gone already.
  }
}

/**
 * Ends a process that leads its own group, with everything it started: asked first, then killed.
 * `mark` is a variable of its environment that only its own descendants have, where it has one.
 * Answers whether all of it is gone.
 */
export async function endProcessTree(
  leader: number,
  mark: string | null,
  patienceMs = 300,
): Promise<boolean> {
  const known = new Map<number, ProcessIdentity>();
  /** Looked at once: whoever inherited the mark has it from its first moment. */
  const strangers = new Set<string>();
  const survivors = async () => {
    const processes = await listProcesses();
    for (const entry of treeOf(leader, processes)) known.set(entry.pid, entry);
    for (const entry of mark ? processes : []) {
      const key = `${entry.pid} ${entry.started}`;
      if (known.get(entry.pid)?.started === entry.started || strangers.has(key)) continue;
      const isOurs = mark && hasVariable(entry.pid, mark);
      if (isOurs) known.set(entry.pid, entry);
      else if (isOurs === false) strangers.add(key);
    }
    return processes.filter(({ pid, started }) => known.get(pid)?.started === started);
  };

  const deadline = Date.now() + patienceMs;
  const first = await survivors();
  if (first.length === 0) return true;
  for (const { pid } of first) signal(pid, 'SIGTERM');
  // Looking is work, so those that take their time are looked at less and less often.
  for (let pause = 10; Date.now() < deadline; pause = Math.min(pause * 2, 200)) {
    await sleep(pause);
    if ((await survivors()).length === 0) return true;
  }
  // A process may start another between the listing and the kill: look until none is left.
  for (let round = 0; round < 20; round++) {
    const left = await survivors();
    if (left.length === 0) return true;
    for (const { pid } of left) signal(pid, 'SIGKILL');
    await sleep(10);
  }
  return false;
}

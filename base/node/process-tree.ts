import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { listProcesses, type ProcessIdentity } from './processes';

/**
 * Returns whether a process was started with this environment variable ("NAME=value"), or null if the process is just
 * starting and has no environment yet. Only Linux shows this. On other systems, a process can't be found once it has
 * left both the process group and its parents.
 */
function hasVariable(pid: number, variable: string): boolean | null {
  try {
    const environment = readFileSync(`/proc/${pid}/environ`, 'utf8');
    return environment === '' ? null : environment.split('\0').includes(variable);
  } catch {
    return false;
  }
}

/** Returns the members of the leader's process group and all their descendants, including those in other groups. */
export function getProcessTree(leader: number, processes: ProcessIdentity[]): ProcessIdentity[] {
  const members = new Set([leader]);
  for (const { pid, group } of processes) if (group === leader) members.add(pid);
  for (let size = 0; size < members.size; ) {
    size = members.size;
    for (const { pid, parent } of processes) if (members.has(parent)) members.add(pid);
  }
  return processes.filter(({ pid }) => members.has(pid));
}

function sendSignal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // The process has already ended.
  }
}

/**
 * Ends a process that leads its own process group, with everything that it started: first with SIGTERM, then with
 * SIGKILL. `mark` is an environment variable ("NAME=value") that only this process and its descendants have, or null.
 * Returns whether all of these processes have ended.
 */
export async function endProcessTree(
  leader: number,
  mark: string | null,
  gracePeriodMs = 300,
): Promise<boolean> {
  const known = new Map<number, ProcessIdentity>();
  /**
   * Processes that don't belong to the tree. Each process is checked only once, because a process that inherits the
   * mark has it from the start.
   */
  const unrelated = new Set<string>();
  const findSurvivors = async () => {
    const processes = await listProcesses();
    for (const entry of getProcessTree(leader, processes)) known.set(entry.pid, entry);
    for (const entry of mark ? processes : []) {
      const key = `${entry.pid} ${entry.started}`;
      if (known.get(entry.pid)?.started === entry.started || unrelated.has(key)) continue;
      const isOurs = mark && hasVariable(entry.pid, mark);
      if (isOurs) known.set(entry.pid, entry);
      else if (isOurs === false) unrelated.add(key);
    }
    return processes.filter(({ pid, started }) => known.get(pid)?.started === started);
  };

  const deadline = Date.now() + gracePeriodMs;
  const first = await findSurvivors();
  if (first.length === 0) return true;
  for (const { pid } of first) sendSignal(pid, 'SIGTERM');
  // Listing all processes is expensive, so the pauses between the checks get longer.
  for (let pause = 10; Date.now() < deadline; pause = Math.min(pause * 2, 200)) {
    await sleep(pause);
    if ((await findSurvivors()).length === 0) return true;
  }
  // A process may start another one between the listing and the kill, so this repeats until none is left.
  for (let round = 0; round < 20; round++) {
    const left = await findSurvivors();
    if (left.length === 0) return true;
    for (const { pid } of left) sendSignal(pid, 'SIGKILL');
    await sleep(10);
  }
  return false;
}

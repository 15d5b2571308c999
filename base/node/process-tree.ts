import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { listProcesses, type ProcessIdentity } from './processes';

/**
 * Returns whether a process was started with this environment variable ("NAME=value"), or null if the process is just
 * starting and has no environment yet. Always returns false on other systems than Linux, because they don't show the
 * environment.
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
export function getProcessTree(
  groupLeaderId: number,
  processes: ProcessIdentity[],
): ProcessIdentity[] {
  const members = new Set([groupLeaderId]);
  for (const { pid, group } of processes) if (group === groupLeaderId) members.add(pid);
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
    // Ignore the error: `process.kill` throws if the process has already ended.
  }
}

/**
 * Ends the process `rootProcessId`, its process group and everything that they have started: first with SIGTERM, then
 * with SIGKILL. `processMarkerVariable` is an environment variable ("NAME=value") that only these processes have, or
 * null. Returns whether all of them have ended.
 */
export async function endProcessTree(
  rootProcessId: number,
  processMarkerVariable: string | null,
  gracePeriodMs = 300,
): Promise<boolean> {
  const knownProcesses = new Map<number, ProcessIdentity>();
  /**
   * The processes that are known not to have `processMarkerVariable`. They are skipped in later checks, because a
   * process's initial environment never changes.
   */
  const unrelated = new Set<string>();
  const findSurvivors = async () => {
    const processes = await listProcesses();
    for (const entry of getProcessTree(rootProcessId, processes))
      knownProcesses.set(entry.pid, entry);
    for (const entry of processMarkerVariable ? processes : []) {
      const key = `${entry.pid} ${entry.started}`;
      if (knownProcesses.get(entry.pid)?.started === entry.started || unrelated.has(key)) continue;
      const isOurs = processMarkerVariable && hasVariable(entry.pid, processMarkerVariable);
      if (isOurs) knownProcesses.set(entry.pid, entry);
      else if (isOurs === false) unrelated.add(key);
    }
    return processes.filter(({ pid, started }) => knownProcesses.get(pid)?.started === started);
  };

  const deadline = Date.now() + gracePeriodMs;
  const first = await findSurvivors();
  if (first.length === 0) return true;
  for (const { pid } of first) sendSignal(pid, 'SIGTERM');
  // Makes the pauses between the checks longer and longer, because listing all processes is expensive.
  for (let pause = 10; Date.now() < deadline; pause = Math.min(pause * 2, 200)) {
    await sleep(pause);
    if ((await findSurvivors()).length === 0) return true;
  }
  // Kills the processes repeatedly until none is left, because one may start another before it is killed.
  for (let round = 0; round < 20; round++) {
    const survivors = await findSurvivors();
    if (survivors.length === 0) return true;
    for (const { pid } of survivors) sendSignal(pid, 'SIGKILL');
    await sleep(10);
  }
  return false;
}

import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { runProgram } from './run-program';

interface ProcessEntry {
  pid: number;
  parent: number;
  group: number;
  /** Tells a process from a later one that was given the same id. */
  started: string;
}

/** What the system makes up in memory is there at once; waiting for it takes ten times as long. */
function readLinuxProcess(pid: string): ProcessEntry | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The command's name stands in parentheses and may hold blanks and parentheses itself.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const [state, parent, group] = fields;
    if (state === 'Z') return null;
    return {
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      started: fields[19] ?? '',
    };
  } catch {
    return null;
  }
}

async function listProcesses(): Promise<ProcessEntry[]> {
  if (process.platform === 'linux') {
    const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
    return pids.map(readLinuxProcess).filter((entry) => entry !== null);
  }
  const { stdout } = await runProgram('ps', ['-A', '-o', 'pid=,ppid=,pgid=,lstart=']);
  return stdout
    .toString()
    .split('\n')
    .flatMap((line) => {
      const match = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*)$/.exec(line);
      if (!match) return [];
      const [, pid, parent, group, started = ''] = match;
      return { pid: Number(pid), parent: Number(parent), group: Number(group), started };
    });
}

/**
 * Whether a process was started with this variable. Only Linux tells; elsewhere a process is lost that
 * leaves both its group and the parents by which it is known.
 */
function hasVariable(pid: number, variable: string): boolean {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(variable);
  } catch {
    return false;
  }
}

/** The members of the leader's process group and all their descendants, also those in other groups. */
function treeOf(leader: number, processes: ProcessEntry[]): ProcessEntry[] {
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
 * `mark` is a variable of its environment that only its own descendants have.
 */
export async function endProcessTree(
  leader: number,
  mark: string,
  patienceMs = 300,
): Promise<void> {
  const known = new Map<number, ProcessEntry>();
  /** Looked at once: whoever inherited the mark has it from its first moment. */
  const strangers = new Set<string>();
  const survivors = async () => {
    const processes = await listProcesses();
    for (const entry of treeOf(leader, processes)) known.set(entry.pid, entry);
    for (const entry of processes) {
      const key = `${entry.pid} ${entry.started}`;
      if (known.get(entry.pid)?.started === entry.started || strangers.has(key)) continue;
      if (hasVariable(entry.pid, mark)) known.set(entry.pid, entry);
      else strangers.add(key);
    }
    return processes.filter(({ pid, started }) => known.get(pid)?.started === started);
  };

  const deadline = Date.now() + patienceMs;
  const first = await survivors();
  if (first.length === 0) return;
  for (const { pid } of first) signal(pid, 'SIGTERM');
  while (Date.now() < deadline) {
    await sleep(25);
    if ((await survivors()).length === 0) return;
  }
  // A process may start another between the listing and the kill: look until none is left.
  for (let round = 0; round < 20; round++) {
    const left = await survivors();
    if (left.length === 0) return;
    for (const { pid } of left) signal(pid, 'SIGKILL');
    await sleep(10);
  }
}

import { readdirSync, readFileSync } from 'node:fs';
import { runProgram } from './run-program';

export interface ProcessIdentity {
  pid: number;
  parent: number;
  group: number;
  /** The start time, which distinguishes the process from a later one with the same ID. */
  started: string;
  /**
   * The CPU time that the process has used. On Linux, this includes the time of its child processes that have ended.
   */
  processorMs: number;
}

/** The length of a clock tick, the unit of CPU times on Linux. It is 10 ms on all common computers. */
const TICK_MS = 10;

/** Fields of a process's `stat` file on Linux, which the manual page `proc_pid_stat(5)` describes. */
interface LinuxProcessStat {
  state: string;
  parent: number;
  group: number;
  /** The processor time of the process and of its child processes that have ended, in ticks. */
  processorTicks: number;
  threadCount: number;
  /** The time from the computer's start to the start of the process, in ticks. */
  startTicks: string;
}

/** Reads the `stat` file of a process on Linux. Throws an error if the process has ended. */
export function readLinuxStat(pid: number | string): LinuxProcessStat {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
  // Skips the first two fields. The second one is the command's name, which may contain spaces and parentheses.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  const getField = (number: number) => fields[number - 3] ?? '';
  return {
    state: getField(3),
    parent: Number(getField(4)),
    group: Number(getField(5)),
    // Fields 14 to 17 of `/proc/PID/stat`: the user and system time of the process, and then of its child processes
    // that have ended.
    processorTicks: [14, 15, 16, 17].reduce((sum, number) => sum + Number(getField(number)), 0),
    threadCount: Number(getField(20)),
    startTicks: getField(22),
  };
}

/**
 * Reads a process's `stat` file synchronously: the kernel creates it in memory, and an asynchronous read would take ten
 * times as long. Returns an empty list if the process has ended.
 */
function readLinuxProcess(pid: string): ProcessIdentity[] {
  try {
    const { state, parent, group, ...stat } = readLinuxStat(pid);
    // Ignores a process that has ended, unless some of its threads are still running and using its files and ports.
    if (state === 'Z' && stat.threadCount <= 1) return [];
    const processorMs = stat.processorTicks * TICK_MS;
    return [{ pid: Number(pid), parent, group, started: stat.startTicks, processorMs }];
  } catch {
    return [];
  }
}

/**
 * Parses the output of `ps` with the columns "pid=,ppid=,pgid=,stat=,time=,lstart=". Times have the form "1:02.34",
 * with minutes and seconds.
 */
export function parseProcessList(text: string): ProcessIdentity[] {
  return text.split('\n').flatMap((line) => {
    const [pid, parent, group, state, time = '', ...started] = line.trim().split(/\s+/);
    if (!state || state.startsWith('Z')) return [];
    return {
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      started: started.join(' '),
      processorMs: 1000 * time.split(':').reduce((sum, part) => 60 * sum + Number(part), 0),
    };
  });
}

export function getNeutralLocaleEnvironment(): NodeJS.ProcessEnv {
  const { LC_ALL: _, ...env } = process.env;
  return { ...env, LC_TIME: 'C', LC_NUMERIC: 'C', LC_CTYPE: 'UTF-8' };
}

/** Lists the running processes. Leaves out zombies, which have ended, but whose parent hasn't noticed it yet. */
export async function listProcesses(): Promise<ProcessIdentity[]> {
  if (process.platform === 'linux') {
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap(readLinuxProcess);
  }
  const { code, stdout, failure } = await runProgram(
    '/bin/ps',
    ['-axo', 'pid=,ppid=,pgid=,stat=,time=,lstart='],
    { env: getNeutralLocaleEnvironment(), timeoutMs: 2000 },
  );
  // If `ps` has failed, throws an error instead of returning an empty list. An empty list would mean that all processes
  // have ended.
  if (code !== 0)
    throw new Error(`The running processes could not be listed (${failure ?? code}).`);
  return parseProcessList(stdout.toString());
}

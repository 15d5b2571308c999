import { readdirSync, readFileSync } from 'node:fs';
import { runProgram } from './run-program';

export interface ProcessIdentity {
  pid: number;
  parent: number;
  group: number;
  /** Tells a process from a later one that was given the same id. */
  started: string;
  /** How long it has used the processor; on Linux including its children that have ended. */
  processorMs: number;
}

/** Linux counts in hundredths of a second on all common computers. */
const TICK_MS = 10;

/** The fields that follow the command's name, which may hold blanks and parentheses itself. */
export function readLinuxStat(pid: number | string): string[] {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
  return stat.slice(stat.lastIndexOf(')') + 2).split(' ');
}

/** What the system makes up in memory is there at once; waiting for it takes ten times as long. */
function readLinuxProcess(pid: string): ProcessIdentity[] {
  try {
    const [state, parent, group, ...others] = readLinuxStat(pid);
    // While other threads go on, its files and ports are still taken.
    const threads = Number(others[14]);
    if (state === 'Z' && threads <= 1) return [];
    const started = others[16] ?? '';
    const processorMs = others
      .slice(8, 12)
      .reduce((sum, ticks) => sum + TICK_MS * Number(ticks), 0);
    return [
      { pid: Number(pid), parent: Number(parent), group: Number(group), started, processorMs },
    ];
  } catch {
    return [];
  }
}

/** Takes "pid=,ppid=,pgid=,stat=,time=,lstart=", with times such as "1:02.34" for minutes and seconds. */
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

/** Makes programs write dates and numbers in the same form in all languages, and file names as they are. */
export function plainEnvironment(): NodeJS.ProcessEnv {
  const { LC_ALL: _, ...env } = process.env;
  return { ...env, LC_TIME: 'C', LC_NUMERIC: 'C', LC_CTYPE: 'UTF-8' };
}

/** Those that have ended and only wait for their parent to notice are left out. */
export async function listProcesses(): Promise<ProcessIdentity[]> {
  if (process.platform === 'linux') {
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap(readLinuxProcess);
  }
  const { code, stdout, failure } = await runProgram(
    '/bin/ps',
    ['-axo', 'pid=,ppid=,pgid=,stat=,time=,lstart='],
    { env: plainEnvironment(), timeoutMs: 2000 },
  );
  // Taken for an empty list, everything would seem to have ended.
  if (code !== 0)
    throw new Error(`The running processes could not be listed (${failure ?? code}).`);
  return parseProcessList(stdout.toString());
}

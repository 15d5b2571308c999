import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { uptime } from 'node:os';
import { plainEnvironment, readLinuxStat } from '../processes';
import { runProgram } from '../run-program';

export interface RunningGit {
  pid: number;
  /** In milliseconds since 1970, never later than it really was. */
  startedAt: number;
  /** As it was typed, such as "git commit -a". */
  command: string;
  /** Where it works, as far as the system tells. */
  folder?: string;
}

/** The kernel counts in these, whatever its own clock does. */
const TICK_MS = 10;
/** Neither the system's uptime nor the time of a file is exact. */
const BLUR_MS = 50;

const readBoot = () => Date.now() - uptime() * 1000;

/**
 * The earliest that was ever read. When the clock jumps forward, as in a virtual machine whose host
 * has slept, gits would seem to have begun later than they did, and their locks to be nobody's.
 */
let bootedAt = readBoot();

/** A daemon such as "git fsmonitor--daemon" runs for days, and changes nothing by itself. */
const isDaemon = (command: string): boolean =>
  command
    .split(' ')
    .slice(0, 2)
    .some((word) => word.endsWith('daemon'));

function folderOf(pid: string): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    // It is somebody else's.
    return undefined;
  }
}

function readLinuxGit(pid: string): RunningGit[] {
  try {
    if (!/^git(?:-|$)/m.test(readFileSync(`/proc/${pid}/comm`, 'utf8'))) return [];
    const [state, ...fields] = readLinuxStat(pid);
    if (state === 'Z') return [];
    const startedAt = bootedAt + Number(fields[18]) * TICK_MS - BLUR_MS;
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
    return [{ pid: Number(pid), startedAt, command, folder: folderOf(pid) }];
  } catch {
    return [];
  }
}

/** Takes "pid=,stat=,lstart=,ucomm=,command=". */
export function parseGitList(text: string): RunningGit[] {
  const line = /^ *(\d+) +([^Z\s]\S*) +(\w+ +\w+ +\d+ +[\d:]+ +\d+) +git(?:-\S*)? +(.*?) *$/gm;
  return [...text.matchAll(line)].map(([, pid, , started = '', command = '']) => ({
    pid: Number(pid),
    startedAt: Date.parse(started),
    command,
  }));
}

/** All gits that run on this computer, whoever started them, but for daemons. */
export async function listRunningGits(): Promise<RunningGit[]> {
  if (process.platform === 'linux') {
    bootedAt = Math.min(bootedAt, readBoot());
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap(readLinuxGit)
      .filter(({ command }) => !isDaemon(command));
  }
  const fields = 'pid=,stat=,lstart=,ucomm=,command=';
  const { code, stdout, failure } = await runProgram('/bin/ps', ['-axo', fields], {
    env: plainEnvironment(),
    timeoutMs: 2000,
  });
  // Taken for an empty list, no git would seem to run.
  if (code !== 0) throw new Error(`The running gits could not be listed (${failure ?? code}).`);
  return parseGitList(stdout.toString()).filter(({ command }) => !isDaemon(command));
}

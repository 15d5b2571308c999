import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { uptime } from 'node:os';
import { resolve } from 'node:path';
import { plainEnvironment, readLinuxStat } from '../processes';
import { runProgram } from '../run-program';
import { gitFolderOf } from './git-folder';

export interface RunningGit {
  pid: number;
  /** In milliseconds since 1970, never later than it really was. */
  startedAt: number;
  /** As it was typed, such as "git commit -a". */
  command: string;
  /** Where it works, as far as the system tells. */
  folder?: string;
  /** Git's own folder of the repository that it changes, where that is certain. */
  gitFolder?: string;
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

const READS_ONLY = ['blame', 'grep', 'log', 'shortlog', 'show'];

/**
 * A daemon such as "git fsmonitor--daemon" runs for days, and so does "git log" in a terminal whose user
 * has not closed it. Neither locks anything.
 */
function locksNothing(command: string): boolean {
  const [program = '', subcommand = ''] = command.split(' ');
  return [program, subcommand].some((w) => w.endsWith('daemon')) || READS_ONLY.includes(subcommand);
}

function folderOf(pid: string): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    // It is somebody else's.
    return undefined;
  }
}

/** Takes the words of its command, each with a zero byte behind it. */
function gitFolderOfRunning(pid: string, words: string, folder = ''): string | undefined {
  // As in all commands of the backups, whose first one may take minutes.
  const [, named] = /^[^\0]+\0--git-dir[=\0](\/[^\0]+)/.exec(words) ?? [];
  const isUncertain = !named && /\0(?:--git-dir|--work-tree|clone|init)\b/.test(words);
  if (!folder || isUncertain) return undefined;
  const environment = readFileSync(`/proc/${pid}/environ`, 'utf8');
  // Git works in the folder of the files, and locks elsewhere.
  if (/(?:^|\0)GIT_(?:WORK_TREE|INDEX_FILE|COMMON_DIR)=/.test(environment)) return undefined;
  const told = named ?? /(?:^|\0)GIT_DIR=([^\0]+)/.exec(environment)?.[1];
  return told ? resolve(folder, told) : (gitFolderOf(folder) ?? undefined);
}

function readLinuxGit(pid: string): RunningGit[] {
  try {
    if (!/^git(?:-|$)/m.test(readFileSync(`/proc/${pid}/comm`, 'utf8'))) return [];
    const [state, ...fields] = readLinuxStat(pid);
    if (state === 'Z') return [];
    const startedAt = bootedAt + Number(fields[18]) * TICK_MS - BLUR_MS;
    const words = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    const command = words.replaceAll('\0', ' ').trim();
    const folder = folderOf(pid);
    const gitFolder = gitFolderOfRunning(pid, words, folder);
    return [{ pid: Number(pid), startedAt, command, folder, gitFolder }];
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

/** All gits that run on this computer, whoever started them, but for those that lock nothing. */
export async function listRunningGits(): Promise<RunningGit[]> {
  if (process.platform === 'linux') {
    bootedAt = Math.min(bootedAt, readBoot());
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap(readLinuxGit)
      .filter(({ command }) => !locksNothing(command));
  }
  const fields = 'pid=,stat=,lstart=,ucomm=,command=';
  const { code, stdout, failure } = await runProgram('/bin/ps', ['-axo', fields], {
    env: plainEnvironment(),
    timeoutMs: 2000,
  });
  // Taken for an empty list, no git would seem to run.
  if (code !== 0) throw new Error(`The running gits could not be listed (${failure ?? code}).`);
  return parseGitList(stdout.toString()).filter(({ command }) => !locksNothing(command));
}

import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { uptime } from 'node:os';
import { resolve } from 'node:path';
import { getNeutralLocaleEnvironment, readLinuxStat } from '../processes';
import { runProgram } from '../run-program';
import { findGitFolder } from './git-folder';

export interface GitProcess {
  pid: number;
  /** The start time in milliseconds since 1970. It may be slightly too early, but is never too late. */
  startedAt: number;
  /** The command line, such as "git commit -a". */
  command: string;
  /** The working directory, if the operating system reveals it. */
  folder?: string;
  /** The git folder of the repository that the process changes. Undefined if it can't be determined reliably. */
  gitFolder?: string;
}

/** The length of a clock tick, the unit of process start times in `/proc`. */
const TICK_MS = 10;
/** The tolerance for the computer's uptime and for file times, which aren't exact. */
const TOLERANCE_MS = 50;

const calculateBootTime = () => Date.now() - uptime() * 1000;

/**
 * The earliest boot time calculated so far. If the clock is set forward, later calculations give a boot time that is
 * too late.
 */
let bootedAt = calculateBootTime();

const READING_COMMANDS = ['blame', 'grep', 'log', 'shortlog', 'show'];

/**
 * Returns whether a git command locks no files. Some of these commands run for days, such as "git fsmonitor--daemon",
 * or "git log" in a terminal that the user hasn't closed.
 */
function locksNothing(command: string): boolean {
  const [program = '', subcommand = ''] = command.split(' ');
  return (
    [program, subcommand].some((w) => w.endsWith('daemon')) || READING_COMMANDS.includes(subcommand)
  );
}

function readWorkingDirectory(pid: string): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    // Ignores the error, because the process belongs to another user or has ended.
    return undefined;
  }
}

/**
 * Returns the git folder of the repository that a running git process changes, or undefined if this folder can't be
 * determined reliably. `commandLine` has a NUL byte after each word.
 */
function findGitFolderOfProcess(
  pid: string,
  commandLine: string,
  workingDirectory: string | undefined,
): string | undefined {
  if (!workingDirectory) return undefined;
  // Recognizes `--git-dir` only as the first option and with an absolute path.
  const namedGitFolder = /^[^\0]+\0--git-dir[=\0](\/[^\0]+)/.exec(commandLine)?.[1];
  // With these options and subcommands, git may work on a repository outside of the current folder.
  const mayUseOtherFolder = /\0(?:--git-dir|--work-tree|clone|init)\b/.test(commandLine);
  if (!namedGitFolder && mayUseOtherFolder) return undefined;

  const environment = readFileSync(`/proc/${pid}/environ`, 'utf8');
  if (/(?:^|\0)GIT_(?:WORK_TREE|INDEX_FILE|COMMON_DIR)=/.test(environment)) return undefined;
  const gitFolder = namedGitFolder ?? /(?:^|\0)GIT_DIR=([^\0]+)/.exec(environment)?.[1];
  if (gitFolder) return resolve(workingDirectory, gitFolder);
  return findGitFolder(workingDirectory) ?? undefined;
}

/** Returns a list with the process if it runs git, or else an empty list. */
function readLinuxGit(pid: string): GitProcess[] {
  try {
    const programName = readFileSync(`/proc/${pid}/comm`, 'utf8');
    if (!/^git(?:-|$)/m.test(programName)) return [];
    const { state, startTicks } = readLinuxStat(pid);
    if (state === 'Z') return [];
    const startedAt = bootedAt + Number(startTicks) * TICK_MS - TOLERANCE_MS;
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    const command = commandLine.replaceAll('\0', ' ').trim();
    const folder = readWorkingDirectory(pid);
    const gitFolder = findGitFolderOfProcess(pid, commandLine, folder);
    return [{ pid: Number(pid), startedAt, command, folder, gitFolder }];
  } catch {
    // Ignores the error, because the process has ended or belongs to another user.
    return [];
  }
}

/** Parses the output of `ps` with the columns "pid=,stat=,lstart=,ucomm=,command=". */
export function parseGitProcesses(text: string): GitProcess[] {
  const line = /^ *(\d+) +([^Z\s]\S*) +(\w+ +\w+ +\d+ +[\d:]+ +\d+) +git(?:-\S*)? +(.*?) *$/gm;
  return [...text.matchAll(line)].map(([, pid, , started = '', command = '']) => ({
    pid: Number(pid),
    startedAt: Date.parse(started),
    command,
  }));
}

/** Lists all git processes on this computer, including those of other users. Leaves out those that lock no files. */
export async function listGitProcesses(): Promise<GitProcess[]> {
  if (process.platform === 'linux') {
    // Keeps the earliest boot time, because the calculated time may shift later, for example when the clock is changed.
    bootedAt = Math.min(bootedAt, calculateBootTime());
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap(readLinuxGit)
      .filter(({ command }) => !locksNothing(command));
  }
  const fields = 'pid=,stat=,lstart=,ucomm=,command=';
  const { code, stdout, failure } = await runProgram('/bin/ps', ['-axo', fields], {
    env: getNeutralLocaleEnvironment(),
    timeoutMs: 2000,
  });
  if (code !== 0)
    throw new Error(`The running git processes could not be listed (${failure ?? code}).`);
  return parseGitProcesses(stdout.toString()).filter(({ command }) => !locksNothing(command));
}

import { spawn } from 'node:child_process';
import type { CommandGuard } from './command-guard';
import { getProgramLauncherIfReady } from './program-launcher';

export interface RunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** The program's input. Without it, the input is empty. */
  input?: string | Uint8Array;
  /** The maximum running time, or null for a program that waits for its user. */
  timeoutMs?: number | null;
  /** How long the program may print nothing before it is ended. */
  quietMs?: number;
  /**
   * How long a program that git has started may wait for the user, for example for a password. The time is limited,
   * because the user may not even see the question.
   */
  answerMs?: number;
  signal?: AbortSignal;
  /** The maximum length of each output stream. A program that prints more is ended. */
  maxOutputBytes?: number;
  /** The maximum length of both output streams together. */
  maxBothBytes?: number;
  /** Ends the program when this process ends, even if this process is killed. */
  guard?: CommandGuard;
}

/** The reason why a program didn't run to its end. */
type RunFailure =
  | 'not-started'
  | 'timed-out'
  | 'fell-silent'
  | 'unanswered'
  | 'cancelled'
  | 'too-much-output'
  | 'killed';

export interface RunResult {
  /** The exit status, or null if the program didn't run to its end. */
  code: number | null;
  stdout: Buffer;
  stderr: string;
  failure: RunFailure | null;
  /**
   * Details of the failure, such as "ENOENT" or "SIGSEGV", or the name of the program that waited for the user's input.
   */
  reason: string | null;
}

const DEFAULT_TIMEOUT_MS = 60_000;
const DEFAULT_OUTPUT_BYTES = 16 * 1024 * 1024;
const KILL_DELAY_MS = 500;
/**
 * These variables force programs to print colors. They are removed instead of being set to "0", because some programs
 * treat any value as "yes".
 */
const WITHOUT_COLORS = { CLICOLOR_FORCE: undefined, GH_FORCE_TTY: undefined };
/**
 * How long to wait for more output after a program has ended. If the program has left other processes running, its
 * output may never close.
 */
const SILENCE_AFTER_EXIT_MS = 250;

const EMPTY_RESULT: RunResult = {
  code: null,
  stdout: Buffer.alloc(0),
  stderr: '',
  failure: null,
  reason: null,
};

/** Collects the beginning of an output stream. */
class OutputBeginning {
  private readonly chunks: Buffer[] = [];
  private size = 0;

  constructor(private readonly most: number) {}

  /** Adds a chunk. Returns false if the output is longer than the limit. */
  add(chunk: Buffer): boolean {
    const room = this.most - this.size;
    this.chunks.push(chunk.length > room ? chunk.subarray(0, room) : chunk);
    this.size = Math.min(this.most, this.size + chunk.length);
    return chunk.length <= room;
  }

  all = () => Buffer.concat(this.chunks, this.size);
}

/**
 * Matches the arguments that git passes to programs that may ask the user for input. These are credential helpers and
 * signing programs, such as gpg and ssh-keygen.
 */
const ASKS_USER = /(?:-bsau|-Y sign) |credential.* get$/;

/**
 * Finds a program in the process group that is probably asking the user something. Returns its name and process ID, or
 * null if none is found.
 */
async function findProgramAskingUser(group: number): Promise<string | null> {
  // On macOS, `ps` needs a separate `-o` option for each column without a heading.
  const columns = ['pgid=', 'pid=', 'ucomm=', 'args='].flatMap((column) => ['-o', column]);
  const { stdout } = await runWithoutLauncher('ps', ['-axww', ...columns], { timeoutMs: 2000 });
  const processes = Array.from(
    stdout.toString().matchAll(/^ *(\d+) +(\d+) +(\S+) +(.+?) *$/gm),
    ([, groupId, pid, name = '', args = '']) => ({ groupId: Number(groupId), pid, name, args }),
  );
  // Uses the last match. An earlier match can be the shell that has started the program, because its arguments contain
  // the same text.
  const program = processes.findLast(
    ({ groupId, args }) => groupId === group && ASKS_USER.test(args),
  );
  if (!program) return null;
  // `ps` truncates the names of programs on Linux, so the full name is taken from the command line.
  const words = program.args.split(/[\s/]/);
  const fullName = words.find((word) => word.startsWith(program.name)) ?? program.name;
  return `${fullName} (process ${program.pid})`;
}

/**
 * Runs a program without a shell, and returns its exit status and output. Never throws an error, but returns failures
 * in the result. If the program exceeds a limit or the caller cancels it, it is ended together with the processes
 * that it has started.
 */
export function runProgram(
  program: string,
  parameters: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  if (options.signal?.aborted) return Promise.resolve({ ...EMPTY_RESULT, failure: 'cancelled' });
  const launcher = options.guard ? null : getProgramLauncherIfReady();
  return (
    launcher?.run(program, parameters, options) ?? runWithoutLauncher(program, parameters, options)
  );
}

function runWithoutLauncher(
  program: string,
  parameters: readonly string[],
  {
    cwd,
    env,
    input,
    signal,
    timeoutMs = DEFAULT_TIMEOUT_MS,
    quietMs,
    answerMs,
    maxOutputBytes = DEFAULT_OUTPUT_BYTES,
    maxBothBytes = Number.POSITIVE_INFINITY,
    guard,
  }: RunOptions,
): Promise<RunResult> {
  return new Promise((resolve) => {
    // Gives the program its own process group, so that it can be ended with the processes that it has started.
    const isGroup = process.platform !== 'win32';
    const stdio: ('ignore' | 'pipe')[] = [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'];
    let child: ReturnType<typeof spawn>;
    try {
      child = spawn(program, parameters, {
        cwd,
        stdio,
        detached: isGroup,
        windowsHide: true,
        env: { ...(env ?? process.env), ...WITHOUT_COLORS },
      });
    } catch (error) {
      // Reports the failure in the result. `spawn` throws an error if the path contains a NUL byte, or if there are too
      // many arguments.
      const { code, message } = error as NodeJS.ErrnoException;
      resolve({ ...EMPTY_RESULT, failure: 'not-started', reason: code ?? message });
      return;
    }
    const group = isGroup ? child.pid : undefined;
    if (group) guard?.begun(group);
    const stdout = new OutputBeginning(maxOutputBytes);
    const stderr = new OutputBeginning(maxOutputBytes);
    let chunks = 0;
    let bytes = 0;
    let failure: RunFailure | null = null;
    let killTimer: NodeJS.Timeout | undefined;
    let closeTimer: NodeJS.Timeout | undefined;

    const send = (name: NodeJS.Signals) => {
      try {
        if (group) process.kill(-group, name);
        else child.kill(name);
      } catch {
        // Ignore the error: `process.kill` throws if the process has already ended.
      }
    };
    const end = (reason: RunFailure) => {
      if (failure) return;
      failure = reason;
      send('SIGTERM');
      killTimer = setTimeout(send, KILL_DELAY_MS, 'SIGKILL');
    };
    const cancel = () => end('cancelled');
    let askingProgram: string | null = null;
    /**
     * Ends the program if two checks in a row have found that it is waiting for the user's input. If `reason` is given,
     * ends it in any case.
     */
    const checkForQuestion = async (reason?: RunFailure) => {
      const currentProgram = group ? await findProgramAskingUser(group) : null;
      if (failure || isSettled) return;
      const isUnanswered = currentProgram && (reason || currentProgram === askingProgram);
      askingProgram = currentProgram;
      if (isUnanswered) end('unanswered');
      else if (reason) end(reason);
    };
    const handleTimeLimit = answerMs ? checkForQuestion : end;
    const timer =
      timeoutMs === null ? undefined : setTimeout(handleTimeLimit, timeoutMs, 'timed-out');
    const quietTimer =
      quietMs === undefined ? undefined : setTimeout(handleTimeLimit, quietMs, 'fell-silent');
    const questionTimer = answerMs && setInterval(checkForQuestion, answerMs);
    signal?.addEventListener('abort', cancel, { once: true });

    let isSettled = false;
    const settle = (code: number | null, reason: string | null) => {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(timer);
      clearTimeout(quietTimer);
      clearInterval(questionTimer);
      clearTimeout(killTimer);
      clearTimeout(closeTimer);
      signal?.removeEventListener('abort', cancel);
      // Kills the remaining child processes, which may have ignored SIGTERM.
      if (failure) send('SIGKILL');
      if (group) guard?.ended(group);
      child.stdout?.destroy();
      child.stderr?.destroy();
      resolve({
        code: failure ? null : code,
        stdout: stdout.all(),
        stderr: stderr.all().toString(),
        failure,
        reason: failure === 'unanswered' ? askingProgram : failure && reason,
      });
    };

    const keepIn = (output: OutputBeginning) => (chunk: Buffer) => {
      chunks += 1;
      closeTimer?.refresh();
      if (!failure) quietTimer?.refresh();
      bytes += chunk.length;
      if (!output.add(chunk) || bytes > maxBothBytes) end('too-much-output');
    };
    child.stdout?.on('data', keepIn(stdout));
    child.stderr?.on('data', keepIn(stderr));
    // Ignores the error, because a program may end without reading all of its input.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
    child.once('error', (error: NodeJS.ErrnoException) => {
      failure ??= 'not-started';
      settle(null, error.code ?? error.message);
    });
    child.once('exit', (code, killedBy) => {
      if (killedBy) failure ??= 'killed';
      const finish = () => settle(code, killedBy);
      child.once('close', finish);
      closeTimer = setTimeout(() => {
        // If this process was blocked, output may have arrived that it hasn't read yet. Waits one more turn of the
        // event loop to read it.
        const previousChunks = chunks;
        setImmediate(() => chunks === previousChunks && finish());
      }, SILENCE_AFTER_EXIT_MS);
    });
  });
}

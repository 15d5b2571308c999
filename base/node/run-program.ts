import { spawn } from 'node:child_process';
import type { CommandGuard } from './command-guard';
import { programLauncher } from './program-launcher';

export interface RunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** Written to the program's input, which is then closed; without it the input is empty. */
  input?: string | Uint8Array;
  /** Null for a program that waits for its user. */
  timeoutMs?: number | null;
  /** How long the program may write nothing before it is ended. */
  quietMs?: number;
  /** How long whoever signs or signs in for git may wait for the user, of which nobody sees anything. */
  answerMs?: number;
  signal?: AbortSignal;
  /** Of each stream; a program that writes more is ended. */
  maxOutputBytes?: number;
  /** The same of both streams together. */
  maxBothBytes?: number;
  /** Ends the program also when this process is killed. */
  guard?: CommandGuard;
}

/** Why a program did not come to its own end. */
type RunFailure =
  | 'not-started'
  | 'timed-out'
  | 'fell-silent'
  | 'unanswered'
  | 'cancelled'
  | 'too-much-output'
  | 'killed';

export interface RunResult {
  /** The exit status; null when the program did not come to its own end. */
  code: number | null;
  stdout: Buffer;
  stderr: string;
  failure: RunFailure | null;
  /**
   * With a failure: the system's own name for it, such as "ENOENT" or "SIGSEGV", where it has one; of one
   * that was unanswered, who waited.
   */
  reason: string | null;
}

const USUAL_TIMEOUT_MS = 60_000;
const USUAL_OUTPUT_BYTES = 16 * 1024 * 1024;
const PATIENCE_MS = 500;
/**
 * What programs print is read here, whatever their user wants to see in a terminal; `gh` paints even JSON.
 * Some take any value for a yes, also "0".
 */
const WITHOUT_COLOURS = { CLICOLOR_FORCE: undefined, GH_FORCE_TTY: undefined };
/** What a program left running may hold its output open for ever. */
const SILENCE_AFTER_EXIT_MS = 250;

const NOTHING: RunResult = {
  code: null,
  stdout: Buffer.alloc(0),
  stderr: '',
  failure: null,
  reason: null,
};

/** Keeps the beginning of a stream. */
class Collected {
  private readonly chunks: Buffer[] = [];
  private size = 0;

  constructor(private readonly most: number) {}

  /** False once there was more than may be kept. */
  add(chunk: Buffer): boolean {
    const room = this.most - this.size;
    this.chunks.push(chunk.length > room ? chunk.subarray(0, room) : chunk);
    this.size = Math.min(this.most, this.size + chunk.length);
    return chunk.length <= room;
  }

  all = () => Buffer.concat(this.chunks, this.size);
}

/** How git calls them: gpg and ssh-keygen, or others in their place, and helpers for credentials. */
const ASKS_USER = /(?:-bsau|-Y sign) |credential.* get$/;

/** Null also where the system doesn't tell. */
async function findAsking(group: number): Promise<string | null> {
  // On a Mac only the last column of a list can go without a heading.
  const columns = ['pgid=', 'pid=', 'ucomm=', 'args='].flatMap((column) => ['-o', column]);
  const { stdout } = await runFromHere('ps', ['-axww', ...columns], { timeoutMs: 2000 });
  const rows = [...stdout.toString().matchAll(/^ *(\d+) +(\d+) +(\S+) +(.+?) *$/gm)];
  // Of a helper and the shell that has started it, the helper.
  const row = rows.findLast(
    ([, of, , , args = '']) => Number(of) === group && ASKS_USER.test(args),
  );
  const [, , id, name = '', args = ''] = row ?? [];
  // Linux cuts names off.
  const whole = args.split(/[\s/]/).find((word) => word.startsWith(name)) ?? name;
  return id ? `${whole} (process ${id})` : null;
}

/**
 * Runs a program to its end, without a shell, and tells how it went; it never throws. When time,
 * output or the caller's patience runs out, the program is ended with all that it started.
 */
export function runProgram(
  program: string,
  parameters: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  if (options.signal?.aborted) return Promise.resolve({ ...NOTHING, failure: 'cancelled' });
  const launcher = options.guard ? null : programLauncher();
  return launcher?.run(program, parameters, options) ?? runFromHere(program, parameters, options);
}

function runFromHere(
  program: string,
  parameters: readonly string[],
  {
    cwd,
    env,
    input,
    signal,
    timeoutMs = USUAL_TIMEOUT_MS,
    quietMs,
    answerMs,
    maxOutputBytes = USUAL_OUTPUT_BYTES,
    maxBothBytes = Number.POSITIVE_INFINITY,
    guard,
  }: RunOptions,
): Promise<RunResult> {
  return new Promise((resolve) => {
    // A process group of its own, so that all of it can be ended.
    const isGroup = process.platform !== 'win32';
    const stdio: ('ignore' | 'pipe')[] = [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'];
    let child: ReturnType<typeof spawn>;
    try {
      child = spawn(program, parameters, {
        cwd,
        stdio,
        detached: isGroup,
        windowsHide: true,
        env: { ...(env ?? process.env), ...WITHOUT_COLOURS },
      });
    } catch (error) {
      // A path with a zero byte, or too many arguments.
      const { code, message } = error as NodeJS.ErrnoException;
      resolve({ ...NOTHING, failure: 'not-started', reason: code ?? message });
      return;
    }
    const group = isGroup ? child.pid : undefined;
    if (group) guard?.begun(group);
    const stdout = new Collected(maxOutputBytes);
    const stderr = new Collected(maxOutputBytes);
    let chunks = 0;
    let bytes = 0;
    let failure: RunFailure | null = null;
    let killTimer: NodeJS.Timeout | undefined;
    let silence: NodeJS.Timeout | undefined;

    const send = (name: NodeJS.Signals) => {
      try {
        if (group) process.kill(-group, name);
        else child.kill(name);
      } catch {
        // Gone already.
      }
    };
    const end = (reason: RunFailure) => {
      if (failure) return;
      failure = reason;
      send('SIGTERM');
      killTimer = setTimeout(send, PATIENCE_MS, 'SIGKILL');
    };
    const cancel = () => end('cancelled');
    let asking: string | null = null;
    /** Whoever still asks at the next look has done so all the time between. */
    const look = async (reason?: RunFailure) => {
      const found = group ? await findAsking(group) : null;
      if (failure || isSettled) return;
      const isUnanswered = found && (reason || found === asking);
      asking = found;
      if (isUnanswered) end('unanswered');
      else if (reason) end(reason);
    };
    const giveUp = answerMs ? look : end;
    const timer = timeoutMs === null ? undefined : setTimeout(giveUp, timeoutMs, 'timed-out');
    const quiet = quietMs === undefined ? undefined : setTimeout(giveUp, quietMs, 'fell-silent');
    const answer = answerMs && setInterval(look, answerMs);
    signal?.addEventListener('abort', cancel, { once: true });

    let isSettled = false;
    const settle = (code: number | null, reason: string | null) => {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(timer);
      clearTimeout(quiet);
      clearInterval(answer);
      clearTimeout(killTimer);
      clearTimeout(silence);
      signal?.removeEventListener('abort', cancel);
      // Those it started may ignore a polite end.
      if (failure) send('SIGKILL');
      if (group) guard?.ended(group);
      child.stdout?.destroy();
      child.stderr?.destroy();
      resolve({
        code: failure ? null : code,
        stdout: stdout.all(),
        stderr: stderr.all().toString(),
        failure,
        reason: failure === 'unanswered' ? asking : failure && reason,
      });
    };

    const keepIn = (kept: Collected) => (chunk: Buffer) => {
      chunks += 1;
      silence?.refresh();
      if (!failure) quiet?.refresh();
      bytes += chunk.length;
      if (!kept.add(chunk) || bytes > maxBothBytes) end('too-much-output');
    };
    child.stdout?.on('data', keepIn(stdout));
    child.stderr?.on('data', keepIn(stderr));
    // A program need not read what it is given.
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
      silence = setTimeout(() => {
        // A busy process may come here before it has read what the program wrote: that comes first.
        const before = chunks;
        setImmediate(() => chunks === before && finish());
      }, SILENCE_AFTER_EXIT_MS);
    });
  });
}

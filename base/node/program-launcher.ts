import { type ChildProcess, fork } from 'node:child_process';
import type { RunOptions, RunResult } from './run-program';

export interface RunRequest {
  id: number;
  /** The program to run. If this is missing, the request cancels the program that was started with the same ID. */
  run?: { program: string; parameters: readonly string[]; options: RunOptions };
}

export interface RunAnswer {
  id: number;
  result: RunResult;
}

/** The result for programs that were running when the launcher process ended unexpectedly. */
const LOST: RunResult = {
  code: null,
  stdout: Buffer.alloc(0),
  stderr: '',
  failure: 'killed',
  reason: 'SIGKILL',
};

/**
 * Starts programs from a small separate process. A large process would be blocked for a moment, because Linux copies
 * the page tables of the process that starts a program.
 */
class ProgramLauncher {
  readonly #process: ChildProcess;
  readonly #waiting = new Map<number, (result: RunResult) => void>();
  #isReady = false;
  #count = 0;

  constructor(script: string, onEnd: (wasReady: boolean) => void) {
    this.#process = fork(script, {
      // Puts the launcher into its own process group, so that it doesn't receive signals that are sent to this
      // process's group.
      detached: true,
      serialization: 'advanced',
      execArgv: [],
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    this.#process.once('message', () => {
      this.#isReady = true;
      this.#process.on('message', ({ id, result }: RunAnswer) => this.#settle(id, result));
    });
    const end = () => {
      onEnd(this.#isReady);
      for (const id of Array.from(this.#waiting.keys())) this.#settle(id, LOST);
    };
    this.#process.once('error', end);
    this.#process.once('exit', end);
    // Lets this process end while the launcher is still running.
    this.#process.unref();
    this.#process.channel?.unref();
  }

  get isReady(): boolean {
    return this.#isReady && this.#process.connected;
  }

  run(
    program: string,
    parameters: readonly string[],
    { signal, ...options }: RunOptions,
  ): Promise<RunResult> {
    this.#count += 1;
    const id = this.#count;
    const cancel = () => this.#send({ id });
    signal?.addEventListener('abort', cancel, { once: true });
    return new Promise((resolve) => {
      if (this.#waiting.size === 0) this.#process.channel?.ref();
      this.#waiting.set(id, (result) => {
        signal?.removeEventListener('abort', cancel);
        resolve(result);
      });
      const env = { ...(options.env ?? process.env) };
      this.#send({ id, run: { program, parameters, options: { ...options, env } } });
    });
  }

  #send(request: RunRequest): void {
    // Without the empty callback, Node.js would emit an `error` event if the launcher has ended.
    this.#process.send(request, () => {});
  }

  #settle(id: number, result: RunResult): void {
    const resolve = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (this.#waiting.size === 0) this.#process.channel?.unref();
    resolve?.(result);
  }
}

let script: string | null = null;
let launcher: ProgramLauncher | null = null;

/**
 * On Linux, starts programs through a small launcher process. Starting them directly would be slow, because Linux
 * copies the page tables of this process each time.
 */
export function runChildProcessesThroughLauncher(launcherScriptPath: string): void {
  if (process.platform === 'linux') script = launcherScriptPath;
}

/**
 * Returns the launcher, or null if it isn't available or not ready yet. In that case, start the program from this
 * process.
 */
export function getProgramLauncherIfReady(): ProgramLauncher | null {
  if (!launcher && script) {
    launcher = new ProgramLauncher(script, (wasReady) => {
      launcher = null;
      if (!wasReady) script = null;
    });
  }
  return launcher?.isReady ? launcher : null;
}

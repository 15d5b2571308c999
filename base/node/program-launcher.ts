import { type ChildProcess, fork } from 'node:child_process';
import type { RunOptions, RunResult } from './run-program';

export interface RunRequest {
  id: number;
  /** Without one, the run with this id is cancelled. */
  run?: { program: string; parameters: readonly string[]; options: RunOptions };
}

export interface RunAnswer {
  id: number;
  result: RunResult;
}

/** What was under way as the launcher ended. */
const LOST: RunResult = {
  code: null,
  stdout: Buffer.alloc(0),
  stderr: '',
  failure: 'killed',
  reason: 'SIGKILL',
};

/**
 * Runs programs from a small process beside this one. To start a program, Linux copies the page tables
 * of the process that does it, and all of a large one stands still meanwhile.
 */
class ProgramLauncher {
  readonly #process: ChildProcess;
  readonly #waiting = new Map<number, (result: RunResult) => void>();
  #isReady = false;
  #count = 0;

  constructor(script: string, onEnd: (wasReady: boolean) => void) {
    this.#process = fork(script, {
      // Out of reach of what is sent to this process's own group.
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
    // Nor is it a reason for this process to go on.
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
    // Its end answers for what it can't be told any more.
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

/** The launcher starts with the first program. Elsewhere than on Linux the system needs no copy. */
export function launchProgramsBeside(launcherScript: string): void {
  if (process.platform === 'linux') script = launcherScript;
}

/** Null where, and as long as, this process has to start programs itself. */
export function programLauncher(): ProgramLauncher | null {
  if (!launcher && script) {
    launcher = new ProgramLauncher(script, (wasReady) => {
      launcher = null;
      // One that doesn't start won't do so the next time.
      if (!wasReady) script = null;
    });
  }
  return launcher?.isReady ? launcher : null;
}

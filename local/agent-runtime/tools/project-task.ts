import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { BackgroundTaskSummary } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { endProcessTree } from '../../../base/node/process-tree';
import { commandEnvironment } from './command-environment';
import type { CommandOutput } from './command-output';

export interface CommandRequest {
  command: string;
  description: string;
  folder: string;
  conversationId: string;
  /** What git finds for the project's repository. */
  signIn?: NodeJS.ProcessEnv;
}

/** Who wants to know how a command goes on. */
interface TaskWatcher {
  onOutput(text: string, fromStderr: boolean): void;
  /** The command itself has ended; what it left behind is still being ended. */
  onStatus(): void;
}

/** Output that was written just before the end may still be on its way. */
const DRAIN_MS = 100;

/** One shell command with everything it starts. */
export class ProjectTask {
  /** Everything that the command started has ended, and all of its output is there. */
  readonly ended: Promise<void>;
  readonly startedAt = new Date().toISOString();
  endedAt = '';
  exitCode: number | null = null;
  status: 'running' | 'completed' | 'failed' | 'killed' = 'running';
  reason = '';
  subscriptions = 0;
  watcher: TaskWatcher | null = null;
  readonly #child: ChildProcess;
  #stopping: Promise<void> | null = null;

  /** `mark` is the variable by which the command's processes are known. */
  constructor(
    readonly id: string,
    readonly request: CommandRequest,
    readonly output: CommandOutput,
    private readonly mark: string,
  ) {
    const child = spawn(
      existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh',
      ['-c', request.command],
      {
        cwd: request.folder,
        // A group of its own, so that all of it can be ended.
        detached: true,
        stdio: ['ignore', 'pipe', 'pipe'],
        env: commandEnvironment(process.env, mark, request.signIn),
      },
    );
    this.#child = child;
    for (const stream of [child.stdout, child.stderr]) {
      const decoder = new TextDecoder();
      const fromStderr = stream === child.stderr;
      stream.on('data', (chunk: Buffer) => {
        const text = decoder.decode(chunk, { stream: true });
        this.output.append(text, chunk.length, fromStderr);
        this.watcher?.onOutput(text, fromStderr);
      });
    }
    this.ended = new Promise((resolve) => {
      child.on('error', (error) => {
        this.output.append(error.message, 0, true);
        this.#end(null, 'The command could not be started.');
        resolve();
      });
      child.on('exit', async (code, signal) => {
        this.#end(code, signal ? `Ended by ${signal}.` : '');
        const closed = new Promise((done) => child.once('close', done));
        await Promise.race([closed, new Promise((done) => setTimeout(done, DRAIN_MS))]);
        // What the command left running would go on unseen.
        await this.#endAll();
        child.stdout.destroy();
        child.stderr.destroy();
        await this.output.file?.close();
        resolve();
      });
    });
  }

  /** The process group of the command; none when it could not be started. */
  get group(): number | undefined {
    return this.#child.pid;
  }

  async stop(): Promise<void> {
    if (this.status === 'running') this.#stopping ??= this.#endAll();
    await this.#stopping;
    await this.ended;
  }

  summary(): BackgroundTaskSummary {
    const { both, stdout, stderr, observedSize, file } = this.output;
    return {
      taskId: this.id,
      taskType: 'shell',
      status: this.status,
      projectPath: this.request.folder,
      command: this.request.command,
      description: this.request.description,
      startedAt: this.startedAt,
      endedAt: this.endedAt,
      exitCode: this.exitCode ?? 0,
      hasExitCode: this.exitCode !== null,
      output: both.text,
      stdout: stdout.text,
      stderr: stderr.text,
      outputTruncated: both.truncated,
      persistedOutputPath: file && !file.failure ? file.path : '',
      persistedOutputSize: file && !file.failure ? file.size : 0,
      observedOutputSize: observedSize,
      terminalReason: this.reason,
      cwd: this.request.folder,
      conversationId: this.request.conversationId,
    };
  }

  async #endAll(): Promise<void> {
    if (!this.#child.pid) return;
    await endProcessTree(this.#child.pid, this.mark).catch((error) => {
      console.warn('[tools] What a command left running could not be ended:', error);
    });
  }

  #end(code: number | null, reason: string): void {
    this.endedAt = new Date().toISOString();
    this.exitCode = code;
    this.reason = reason;
    if (this.#stopping) this.status = 'killed';
    else this.status = code === 0 ? 'completed' : 'failed';
    this.watcher?.onStatus();
  }
}

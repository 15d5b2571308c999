import { existsSync } from 'node:fs';
import type { BackgroundTaskSummary } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { startScriptWithProcessCleanup } from '../../../base/node/command-group';
import type { CommandGuard } from '../../../base/node/command-guard';
import { createAgentCommandEnvironment } from './command-environment';
import type { CommandOutput } from './command-output';

export interface CommandRequest {
  command: string;
  description: string;
  folder: string;
  conversationId: string;
  /** Whether the command was started for a collaborator. */
  isForGuest?: boolean;
  /** Environment variables with additional git settings. */
  gitSettings?: NodeJS.ProcessEnv;
}

/** Receives notifications about a running command. */
interface TaskWatcher {
  onOutput(text: string): void;
  /** Called when the command's own process has exited. Processes that it started may still be running. */
  onStatus(): void;
}

/** A shell command with all processes that it has started. */
export class ShellCommand {
  /** Resolves when all processes of the command have ended and its output is complete. */
  readonly ended: Promise<void>;
  readonly startedAt = new Date().toISOString();
  endedAt = '';
  exitCode: number | null = null;
  status: 'running' | 'completed' | 'failed' | 'killed' = 'running';
  reason = '';
  subscriptions = 0;
  watcher: TaskWatcher | null = null;
  readonly #endGroup: () => Promise<void>;
  #stopping: Promise<void> | null = null;

  /** `mark` is the environment variable by which the command's processes are recognized. */
  constructor(
    readonly id: string,
    readonly request: CommandRequest,
    readonly output: CommandOutput,
    mark: string,
    guard: CommandGuard,
  ) {
    const { child, ended, end } = startScriptWithProcessCleanup(request.command, {
      shell: existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh',
      folder: request.folder,
      processMarkerVariable: mark,
      crashCleanup: guard,
      combinesStdoutAndStderr: true,
      env: createAgentCommandEnvironment(process.env, mark, request.gitSettings),
    });
    this.#endGroup = end;
    const decoder = new TextDecoder();
    child.stdout.on('data', (chunk: Buffer) => {
      const text = decoder.decode(chunk, { stream: true });
      this.output.append(text, chunk.length);
      this.watcher?.onOutput(text);
    });
    child.on('error', (error) => {
      this.output.append(error.message, 0);
      this.#end(null, 'The command could not be started.');
    });
    child.on('exit', (code, signal) => this.#end(code, signal ? `Ended by ${signal}.` : ''));
    this.ended = ended.then(() => this.output.file?.close());
  }

  async stop(): Promise<void> {
    if (this.status === 'running') this.#stopping ??= this.#endGroup();
    await this.#stopping;
    await this.ended;
  }

  summary(): BackgroundTaskSummary {
    const { printed, observedSize, file } = this.output;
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
      output: printed.text,
      // Empty, because the command writes its output and its errors to the same pipe, and `output` contains both.
      stdout: '',
      stderr: '',
      outputTruncated: printed.truncated,
      persistedOutputPath: file && !file.failure ? file.path : '',
      persistedOutputSize: file && !file.failure ? file.size : 0,
      observedOutputSize: observedSize,
      terminalReason: this.reason,
      cwd: this.request.folder,
      conversationId: this.request.conversationId,
    };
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

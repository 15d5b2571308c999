/*
 * Runs shell commands for conversations, and reports those in the background as events.
 * `ProjectTasks` starts a `ProjectTask`, which spawns the shell, collects its output and resolves
 * `ended` once the status is final. That promise drives the cleanup: the task leaves the running
 * set, the guard is told, and a background task sends its last event. Ended background tasks stay
 * available for a while, so that their output can still be read.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { BackgroundTaskSummary } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { EventStream } from '../event-stream';
import { commandEnvironment, markOf } from './command-environment';
import { CommandGuard } from './command-guard';
import { endProcessTree } from './process-tree';

export interface CommandRequest {
  command: string;
  description: string;
  folder: string;
  conversationId: string;
}

const KEPT_OUTPUT = 256 * 1024;
const KEPT_ENDED_TASKS = 50;
/** Output that was written just before the end may still be on its way. */
const DRAIN_MS = 100;

/** The last characters of a stream, and how many bytes it ever had. */
class OutputTail {
  text = '';
  truncated = false;

  append(chunk: string): void {
    this.text += chunk;
    // The limit counts characters, not bytes. If 262,144 are kept and 10 more arrive, the first 10
    // are dropped and `truncated` stays true from then on.
    if (this.text.length <= KEPT_OUTPUT) return;
    this.text = this.text.slice(-KEPT_OUTPUT);
    this.truncated = true;
  }
}

/** One shell command with everything it starts. */
export class ProjectTask {
  readonly id = crypto.randomUUID();
  readonly output = new OutputTail();
  readonly stdout = new OutputTail();
  readonly stderr = new OutputTail();
  /**
   * Resolves after `#end` has set the status, exit code and reason, so whoever awaits it can read
   * them.
   */
  readonly ended: Promise<void>;
  readonly request: CommandRequest;
  readonly startedAt = new Date().toISOString();
  endedAt = '';
  exitCode: number | null = null;
  status: 'running' | 'completed' | 'failed' | 'killed' = 'running';
  reason = '';
  observedSize = 0;
  subscriptions = 0;
  readonly #child: ChildProcess;
  #stopping: Promise<void> | null = null;

  readonly #mark: string;

  constructor(
    request: CommandRequest,
    owner: string,
    onOutput: (text: string, fromStderr: boolean) => void,
  ) {
    this.request = request;
    this.#mark = markOf(owner, this.id);
    const child = spawn(
      existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh',
      ['-c', request.command],
      {
        cwd: request.folder,
        // A group of its own, so that all of it can be ended.
        detached: true,
        stdio: ['ignore', 'pipe', 'pipe'],
        env: commandEnvironment(process.env, this.#mark),
      },
    );
    this.#child = child;
    for (const [stream, tail, fromStderr] of [
      [child.stdout, this.stdout, false],
      [child.stderr, this.stderr, true],
    ] as const) {
      // Each stream needs its own decoder, which holds back an incomplete character until its
      // remaining bytes arrive. With a shared one, bytes from stderr could land inside a character
      // from stdout.
      const decoder = new TextDecoder();
      stream.on('data', (chunk: Buffer) => {
        const text = decoder.decode(chunk, { stream: true });
        tail.append(text);
        this.output.append(text);
        this.observedSize += chunk.length;
        onOutput(text, fromStderr);
      });
    }
    this.ended = new Promise((resolve) => {
      child.on('error', (error) => {
        // No exit code exists here, so the error message takes the place of output. It doesn't
        // count towards `observedSize`.
        this.stderr.append(error.message);
        this.output.append(error.message);
        this.#end(null, 'The command could not be started.');
        resolve();
      });
      child.on('exit', async (code, signal) => {
        const closed = new Promise((done) => child.once('close', done));
        // `close` waits until nobody holds the pipes any more, and a process left in the
        // background may hold them for long. Hence the time limit.
        await Promise.race([closed, new Promise((done) => setTimeout(done, DRAIN_MS))]);
        // What the command left running would go on unseen.
        if (child.pid) await endProcessTree(child.pid, this.#mark);
        child.stdout.destroy();
        child.stderr.destroy();
        this.#end(code, signal ? `Ended by ${signal}.` : '');
        resolve();
      });
    });
  }

  /** The process group of the command; none when it could not be started. */
  get group(): number | undefined {
    return this.#child.pid;
  }

  async stop(): Promise<void> {
    if (this.status !== 'running') return;
    // Several callers share one attempt to end the processes. The field also tells `#end` that the
    // command was stopped.
    this.#stopping ??= this.#child.pid
      ? endProcessTree(this.#child.pid, this.#mark)
      : Promise.resolve();
    await this.#stopping;
    await this.ended;
  }

  /**
   * An `exitCode` of 0 means success only if `hasExitCode` is true. While the command runs, or if
   * a signal ended it, the code is null and is reported as 0.
   */
  summary(): BackgroundTaskSummary {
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
      output: this.output.text,
      stdout: this.stdout.text,
      stderr: this.stderr.text,
      outputTruncated: this.output.truncated,
      persistedOutputPath: '',
      persistedOutputSize: 0,
      observedOutputSize: this.observedSize,
      terminalReason: this.reason,
      cwd: this.request.folder,
      conversationId: this.request.conversationId,
    };
  }

  #end(code: number | null, reason: string): void {
    this.endedAt = new Date().toISOString();
    this.exitCode = code;
    this.reason = reason;
    // A stopped command counts as killed whatever its exit code, even 0.
    if (this.#stopping) this.status = 'killed';
    else this.status = code === 0 ? 'completed' : 'failed';
  }
}

/** The commands of all conversations: those being waited for, and those in the background. */
export class ProjectTasks {
  readonly #events: EventStream;
  readonly #background = new Map<string, ProjectTask>();
  /**
   * Holds waiting and background commands alike until they end, whereas `#background` also keeps
   * ended ones.
   */
  readonly #running = new Set<ProjectTask>();
  /**
   * Part of the mark of each task started here. The guard gets a mark made from this ID alone,
   * without a task's ID.
   */
  readonly #owner = crypto.randomUUID();
  readonly #guard = new CommandGuard(markOf(this.#owner));

  constructor(events: EventStream) {
    this.#events = events;
  }

  run(request: CommandRequest): ProjectTask {
    return this.#start(request, () => {});
  }

  runInBackground(request: CommandRequest): ProjectTask {
    // The callback may use `task` before its declaration is complete, because output arrives only
    // after this method has returned. Text is redacted before it is encoded, since a secret can't
    // be recognized in base64.
    const task = this.#start(request, (text, fromStderr) => {
      if (task.subscriptions === 0) return;
      this.#tell('outputAppended', {
        taskId: task.id,
        conversationId: request.conversationId,
        chunk: Buffer.from(this.#events.redact(text)).toString('base64'),
        fromStderr,
        observedOutputSize: task.observedSize,
      });
    });
    this.#background.set(task.id, task);
    this.#tell('started', { task: task.summary() });
    task.ended.then(() => {
      task.subscriptions = 0;
      this.#tell('terminal', { task: task.summary() });
      this.#forgetOldest();
    });
    return task;
  }

  /**
   * A task of another conversation is treated like an unknown ID.
   */
  find(taskId: string, conversationId: string): ProjectTask | undefined {
    const task = this.#background.get(taskId);
    return task?.request.conversationId === conversationId ? task : undefined;
  }

  list(conversationId: string): ProjectTask[] {
    return [...this.#background.values()].filter(
      (task) => task.request.conversationId === conversationId,
    );
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#running].map((task) => task.stop()));
  }

  #start(request: CommandRequest, onOutput: (text: string, fromStderr: boolean) => void) {
    const task = new ProjectTask(request, this.#owner, onOutput);
    const { group } = task;
    this.#running.add(task);
    if (group) this.#guard.begun(group);
    task.ended.then(() => {
      this.#running.delete(task);
      if (group) this.#guard.ended(group);
    });
    return task;
  }

  /**
   * The kind serves as both the case and the key: `started` gives `{ $case: 'started', started:
   * content }`.
   */
  #tell(kind: string, content: Record<string, unknown>): void {
    this.#events.emit({
      type: 'sidecar.task_event',
      event: { event: { $case: kind, [kind]: content } },
    });
  }

  /**
   * Running tasks are neither counted nor removed. With 52 ended tasks, the two that were started
   * first go, as a map keeps the order of insertion. Without `Math.max`, 49 ended tasks would give
   * `slice(0, -1)` and lose 48 of them.
   */
  #forgetOldest(): void {
    const ended = [...this.#background.values()].filter((task) => task.status !== 'running');
    for (const task of ended.slice(0, Math.max(0, ended.length - KEPT_ENDED_TASKS))) {
      this.#background.delete(task.id);
    }
  }
}

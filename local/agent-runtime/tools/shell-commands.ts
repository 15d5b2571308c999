import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CommandGuard } from '../../../base/node/command-guard';
import type { EventStream } from '../event-stream';
import { createCommandMark } from './command-environment';
import { CommandOutput } from './command-output';
import { OutputReporter } from './output-reporter';
import { type CommandRequest, ShellCommand } from './shell-command';

const KEPT_ENDED_TASKS = 50;

/** The running commands of all conversations, including the background tasks. */
export class ShellCommands {
  readonly #background = new Map<string, ShellCommand>();
  readonly #running = new Set<ShellCommand>();
  readonly #owner = crypto.randomUUID();
  readonly #guard = new CommandGuard(createCommandMark(this.#owner));

  constructor(
    private readonly events: EventStream,
    /** The folder for the outputs that are too long to be kept in memory. */
    private readonly outputFolder: string,
  ) {}

  run(request: CommandRequest): ShellCommand {
    const id = crypto.randomUUID();
    const path = join(this.outputFolder, `${id}.log`);
    const output = new CommandOutput(path, this.events.redact);
    const task = new ShellCommand(
      id,
      request,
      output,
      createCommandMark(this.#owner, id),
      this.#guard,
    );
    this.#running.add(task);
    task.ended.then(() => this.#running.delete(task));
    return task;
  }

  runInBackground(request: CommandRequest): ShellCommand {
    const task = this.run(request);
    this.moveToBackground(task);
    return task;
  }

  /** Turns a running command into a background task, which the user can see, and which continues after the turn. */
  moveToBackground(task: ShellCommand): void {
    task.output.saveAll();
    this.#background.set(task.id, task);
    this.#emitTaskEvent('started', { task: task.summary() });
    const reporter = new OutputReporter(this.events.redact, ({ text, observedSize }) =>
      this.#emitTaskEvent('outputAppended', {
        taskId: task.id,
        conversationId: task.request.conversationId,
        chunk: Buffer.from(text).toString('base64'),
        fromStderr: false,
        observedOutputSize: observedSize,
      }),
    );
    task.watcher = {
      onOutput: (text) => {
        if (task.subscriptions === 0) return;
        reporter.add({ text, observedSize: task.output.observedSize });
      },
      onStatus: () => this.#emitTaskEvent('statusChanged', { task: task.summary() }),
    };
    task.ended.then(() => {
      task.subscriptions = 0;
      reporter.discard();
      this.#emitTaskEvent('terminal', { task: task.summary() });
      this.#forgetOldest();
    });
  }

  find(taskId: string, conversationId: string, isForGuest = false): ShellCommand | undefined {
    return this.list(conversationId, isForGuest).find(({ id }) => id === taskId);
  }

  /** Lists a conversation's background tasks. Collaborators see only those that were started for a collaborator. */
  list(conversationId: string, isForGuest = false): ShellCommand[] {
    return [...this.#background.values()].filter(
      ({ request }) =>
        request.conversationId === conversationId && (!isForGuest || request.isForGuest),
    );
  }

  listConversationsWithRunningTasks(): string[] {
    const running = [...this.#background.values()].filter(({ status }) => status === 'running');
    return [...new Set(running.map(({ request }) => request.conversationId))];
  }

  /** Stops and removes the background tasks of a deleted chat, because users could no longer see or stop them. */
  async forget(conversationId: string): Promise<void> {
    await this.stopAll(conversationId);
    for (const task of this.list(conversationId)) this.#remove(task);
  }

  /** Stops the background tasks of a conversation, or all running commands if no conversation is given. */
  async stopAll(conversationId?: string): Promise<void> {
    const tasks = conversationId === undefined ? [...this.#running] : this.list(conversationId);
    await Promise.all(tasks.map((task) => task.stop()));
  }

  #emitTaskEvent(kind: string, content: Record<string, unknown>): void {
    this.events.emit({
      type: 'sidecar.task_event',
      event: { event: { $case: kind, [kind]: content } },
    });
  }

  #forgetOldest(): void {
    const endedTasks = [...this.#background.values()].filter((task) => task.status !== 'running');
    for (const task of endedTasks.slice(0, Math.max(0, endedTasks.length - KEPT_ENDED_TASKS))) {
      this.#remove(task);
    }
  }

  #remove(task: ShellCommand): void {
    this.#background.delete(task.id);
    if (task.output.file) void rm(task.output.file.path, { force: true }).catch(() => {});
  }
}

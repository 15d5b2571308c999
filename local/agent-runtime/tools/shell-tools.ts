/*
 * Gives an agent four tools for shell commands: one runs a command, and three read, stop or list
 * the background tasks. A command either ends within its wait, is stopped at an explicit time
 * limit, or moves to the background when the default wait is over. The tools share the
 * `ShellCommands` instance, in which later calls find a task by its ID, within the same chat.
 * Output is cleaned of credentials and shortened before it is returned, with a note on where the
 * rest is. The preparation of the checkout for git is undone or completed by its `end` callback
 * once the command's processes have ended.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { z } from 'zod';
import { SIGN_IN_TOKEN } from '../../../base/common/sign-in-tokens';
import {
  type AgentTool,
  defineTool,
  type ToolAnswer,
  type ToolCallContext,
  truncateMiddle,
} from './agent-tool';
import { ToolRefusal } from './contained-path';
import { prepareCheckoutForGitCommand } from './prepare-for-git';
import { findSecretFileInToolCall } from './secret-file-in-call';
import type { ShellCommand } from './shell-command';
import type { ShellCommands } from './shell-commands';

/**
 * How long to wait for a command, unless the agent has set a time limit. After that, the command continues in the
 * background.
 */
const USUAL_WAIT_MS = 120_000;
/**
 * This is 30 minutes, the upper limit for every `timeout_ms` that an agent can pass.
 */
const LONGEST_TIMEOUT_MS = 1_800_000;
const PROGRESS_EVERY_MS = 500;
/**
 * Counted in characters. It also limits how much text is searched each time progress is reported.
 */
const LONGEST_LINE = 16_000;

/** Removes credentials, and also color codes, which are useless for the model and the transcript. */
const cleanOutput = (text: string): string =>
  stripVTControlCharacters(text).replace(SIGN_IN_TOKEN, '[redacted]').trimEnd();

/**
 * Returns the last complete line, or an empty string if this line is too long. An incomplete line could end in the
 * middle of a secret, which then couldn't be recognized.
 */
function lastLine(text: string): string {
  const end = text.slice(-LONGEST_LINE);
  // A carriage return counts as a line break, because progress bars use it to overwrite their
  // line. For "10%\r20%\rhalf", the last break is at index 7, so "10%\r20%" remains and the result
  // is "20%". Without any break, both searches return -1, and the 0 makes the slice empty.
  const lastLineBreak = Math.max(0, end.lastIndexOf('\n'), end.lastIndexOf('\r'));
  const lines = cleanOutput(end.slice(0, lastLineBreak)).split(/[\r\n]+/);
  // If the window contains a single line and the text is longer than the window, the line may have
  // begun before it. With several lines, the last one is complete, because a break precedes it.
  const isTooLong = lines.length === 1 && text.length > LONGEST_LINE;
  return isTooLong ? '' : (lines.at(-1)?.trim() ?? '');
}

/**
 * Returns the last `length` characters of a text, extended to the start of their first line. If a secret were cut in
 * half, it would not be recognized and removed.
 */
const getEndFromLineStart = (text: string, length: number): string =>
  text.slice(text.lastIndexOf('\n', Math.max(0, text.length - length - 1)) + 1);

/**
 * Returns the cleaned output, or its end if `tailBytes` is given, shortened in the middle if
 * necessary.
 */
function formatOutput(task: ShellCommand, tailBytes?: number): string {
  const { printed, file, observedSize } = task.output;
  const text = cleanOutput(tailBytes ? getEndFromLineStart(printed.text, tailBytes) : printed.text);
  const shown = truncateMiddle(text);
  // The note is left out if the text is complete: nothing was cut here, in memory or by
  // `tailBytes`. Without a file, there is no place to point to.
  if (!file || (shown === text && !printed.truncated && !tailBytes)) return shown;
  const note = file.failure
    ? `The full output could not be saved: ${file.failure}`
    : `The full output, ${observedSize} bytes, is in ${file.path}. Search it with a command.`;
  return `${shown}\n[${note}]`;
}

/**
 * Describes a command that has ended. Exit code 3 gives the line "Exit code 3.", the summary
 * "exit=3" and no failure. A command ended by a signal has `null` as its code, so its reason is
 * shown and it counts as failed.
 */
function createAnswer(task: ShellCommand, hasTimedOut: boolean): ToolAnswer {
  // Without an exit code, the command was ended by a signal, or couldn't be started.
  const hasExitCode = task.exitCode !== null;
  let outcome = hasExitCode ? `Exit code ${task.exitCode}.` : task.reason;
  // This replaces the exit code or signal, which would only reflect how the command was stopped.
  if (hasTimedOut) outcome = 'The command timed out and was stopped.';
  return {
    text: [formatOutput(task), outcome].filter(Boolean).join('\n'),
    summary: hasExitCode ? `exit=${task.exitCode}` : outcome,
    // A command counts as failed only if it has no exit code. Exit codes other than 0 can be ordinary results, for
    // example if grep finds no matches.
    failed: !hasExitCode,
  };
}

function describeTask(task: ShellCommand): string {
  const { command, description } = task.request;
  return `${task.id}: ${task.status}, ${description ? `${description}: ` : ''}${command}`;
}

/**
 * Judges by the command text, not by what the command has printed.
 */
const holdsSecrets = ({ request: { command } }: ShellCommand): boolean =>
  findSecretFileInToolCall({ command }) !== null;

/**
 * Waits until a command has ended, the time is up or the turn is stopped. Returns `undefined`, 'timeout' or 'stopped'.
 */
async function waitForEnd(task: ShellCommand, timeoutMs: number, signal: AbortSignal) {
  // A separate controller lets both the end of the turn and the end of the command cancel the
  // timer.
  const over = new AbortController();
  const stop = () => over.abort();
  signal.addEventListener('abort', stop, { once: true });
  // A signal that has already been aborted doesn't call a listener that is added later.
  if (signal.aborted) stop();
  // An aborted `sleep` rejects. The `catch` turns this into 'stopped', and also keeps the abort
  // after the race from causing an unhandled rejection.
  const timer = sleep(timeoutMs, 'timeout' as const, { signal: over.signal }).catch(
    () => 'stopped',
  );
  // `task.ended` comes first, so a task that has already ended gives `undefined` even with a
  // timeout of 0.
  const outcome = await Promise.race([task.ended, timer]);
  signal.removeEventListener('abort', stop);
  // Without this, the timer would run on after the command has ended, for up to 30 minutes.
  over.abort();
  return outcome;
}

export function createShellTools(
  shellCommands: ShellCommands,
  defaultWaitMs = USUAL_WAIT_MS,
): AgentTool[] {
  // A task of another chat gets the same refusal as an unknown ID, and so does a task that a guest
  // may not see.
  const find = (taskId: string, { chatId, isForGuest }: ToolCallContext) => {
    const task = shellCommands.find(taskId, chatId, isForGuest);
    if (!task) throw new ToolRefusal(`There is no background task ${taskId}.`);
    return task;
  };

  return [
    defineTool({
      name: 'project_shell',
      description:
        'Run a shell command in the project folder. Use run_in_background for processes that keep running, such as servers. Without it, they are stopped when the command ends.',
      input: z.object({
        command: z.string().trim().min(1),
        description: z.string().default('').describe('What the command does, in a few words.'),
        timeout_ms: z
          .int()
          .min(1)
          .max(LONGEST_TIMEOUT_MS)
          .optional()
          .describe(
            'Time limit for the command. If omitted, the command continues in the background after two minutes.',
          ),
        run_in_background: z.boolean().default(false),
      }),
      view: ({ command, run_in_background }) => ({
        verb: run_in_background ? 'Start' : 'Run',
        target: command,
        reach: 'anywhere',
        subject: command,
        command,
      }),
      async run(input, context) {
        const { folder, chatId, isForGuest, signal, progress, gitSettingsFor, followMerge } =
          context;
        const { changes } = context;
        const { command, description } = input;
        const gitSettings = await gitSettingsFor(command, folder);
        // This must precede the command, which may change files in the folder.
        await changes.recordStateBeforeFirstCommand(folder);
        // The turn may have been stopped during the steps above. This is the last check before the
        // checkout is prepared, since an exception between that and the start of the command would
        // skip `end`.
        signal.throwIfAborted();
        const { leftOut, end } = await prepareCheckoutForGitCommand(command, folder);
        const request = {
          command,
          description,
          folder,
          conversationId: chatId,
          isForGuest,
          gitSettings,
        };
        if (input.run_in_background) {
          const task = shellCommands.runInBackground(request);
          // The tool answers at once, while `end` waits for the task, however long it runs.
          void task.ended.then(end);
          return {
            text: `Started background task ${task.id}. Read its output with project_task_output.`,
            summary: 'running in the background',
          };
        }
        const task = shellCommands.run(request);
        // Attached right after the start, so that `end` also runs if the command moves to the
        // background and this call returns early.
        const hasEnded = task.ended.then(end);
        const progressTimer = setInterval(
          () => progress(lastLine(task.output.printed.text) || 'Running'),
          PROGRESS_EVERY_MS,
        );
        const outcome = await waitForEnd(task, input.timeout_ms ?? defaultWaitMs, signal);
        clearInterval(progressTimer);
        // Only the default wait leads to the background. With an explicit `timeout_ms`, the same
        // outcome stops the command below.
        if (outcome === 'timeout' && input.timeout_ms === undefined) {
          shellCommands.moveToBackground(task);
          return {
            text: `${formatOutput(task)}\n[The command is still running, now as background task ${task.id}. To wait for it, call project_task_output with block set to true.]`,
            summary: 'continues in the background',
          };
        }
        // The outcome is `undefined` if the command has ended by itself. Otherwise this waits
        // until its processes are gone.
        if (outcome) await task.stop();
        const restoredChangesNote = await hasEnded;
        // A stopped turn ends here, not earlier, so that the command has been stopped and `end`
        // has finished first. Below this line, the outcome can only be `undefined` or 'timeout'.
        signal.throwIfAborted();
        const { text, ...answer } = createAnswer(task, outcome === 'timeout');
        const mergeNote = await followMerge(command);
        // Notes that are empty or missing are filtered out, so they leave no blank lines.
        const parts = [text, leftOut, restoredChangesNote, mergeNote];
        return { ...answer, text: parts.filter(Boolean).join('\n') };
      },
    }),
    defineTool({
      name: 'project_task_output',
      description: 'Read the output of a background task.',
      onlyReads: true,
      input: z.object({
        task_id: z.string(),
        block: z
          .boolean()
          .default(false)
          .describe('Wait until the task has ended, then read its output.'),
        timeout_ms: z.int().min(0).max(LONGEST_TIMEOUT_MS).default(30_000),
        tail_bytes: z
          .int()
          .min(1)
          .optional()
          .describe('Read only this many bytes from the end of the output.'),
      }),
      view: ({ task_id }) => ({ verb: 'Read', target: `task ${task_id.slice(0, 8)}` }),
      async run({ task_id, block, timeout_ms, tail_bytes }, context) {
        const { signal } = context;
        const task = find(task_id, context);
        // The outcome is ignored: if the time is up, the task continues, and the answer contains
        // the output so far with `isWaiting` set.
        if (block) await waitForEnd(task, timeout_ms, signal);
        signal.throwIfAborted();
        return {
          text: `${describeTask(task)}\n${formatOutput(task, tail_bytes)}`,
          summary: task.status,
          isWaiting: task.status === 'running',
          holdsSecrets: holdsSecrets(task),
        };
      },
    }),
    defineTool({
      name: 'project_task_stop',
      description: 'Stop a background task and its processes.',
      input: z.object({ task_id: z.string() }),
      view: ({ task_id }) => ({ verb: 'Stop', target: `task ${task_id.slice(0, 8)}` }),
      async run({ task_id }, context) {
        const task = find(task_id, context);
        // This returns after the processes have ended, so the status below is final. A task that
        // had already ended keeps its status, for example 'completed'.
        await task.stop();
        return { text: describeTask(task), summary: task.status };
      },
    }),
    defineTool({
      name: 'project_task_list',
      description: 'List the background tasks of this chat.',
      onlyReads: true,
      input: z.object({ include_completed: z.boolean().default(false) }),
      view: () => ({ verb: 'List', target: 'background tasks' }),
      async run({ include_completed }, { chatId, isForGuest }) {
        // Ended tasks are listed on request, as long as `ShellCommands` still keeps them.
        const listed = shellCommands
          .list(chatId, isForGuest)
          .filter(({ status }) => include_completed || status === 'running');
        return {
          text: listed.map(describeTask).join('\n') || 'There are no background tasks.',
          summary: `${listed.length} items`,
          holdsSecrets: listed.some(holdsSecrets),
        };
      },
    }),
  ];
}

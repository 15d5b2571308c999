/*
 * These tests call the shell tools by name, as an agent would, and compare the answer texts. Real
 * commands run in a temporary folder. Several of them wait in a loop until a file exists, so that
 * the test, not the speed of the machine, decides when they go on.
 */
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { STEP_TIMEOUT_MS as timeout_ms } from '../../../tests/step-timeout';
import { EventStream } from '../event-stream';
import type { ToolCallContext } from './agent-tool';
import { ChangedFiles } from './changed-files';
import { ShellCommands } from './shell-commands';
import { createShellTools } from './shell-tools';

let folder: string;
let tasks: ShellCommands;
const progress = vi.fn();
let use: (name: string, input: Record<string, unknown>) => Promise<string>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-tools-'));
  tasks = new ShellCommands(new EventStream((text) => text), join(folder, 'output'));
  // After 300 ms without an explicit `timeout_ms`, a command moves to the background. Tests that
  // need its final answer therefore pass a time limit.
  const tools = createShellTools(tasks, 300);
  use = async (name, input) => {
    const tool = tools.find((candidate) => candidate.name === name);
    // The signal is made from no other signals, so it doesn't abort, and a wait ends with the
    // command or the time limit.
    const around = {
      chatId: 'c1',
      folder,
      signal: AbortSignal.any([]),
      progress,
      gitSettingsFor: async () => ({}),
      followMerge: async () => '',
      changes: new ChangedFiles(),
    };
    return (await tool?.run(input, around as unknown as ToolCallContext))?.text ?? '';
  };
});
afterEach(async () => {
  // Commands must have ended before their working folder is removed, since they could still write
  // to it.
  await tasks.stopAll();
  await removeFolderWithRetries(folder);
});

it('a command that takes long continues in the background', async () => {
  const command = 'echo begun; until [ -e go ]; do sleep 0.05; done; echo done';
  const answer = await use('project_shell', { command });
  // The task ID is known only from the answer, so this also checks that an agent can find it
  // there.
  const [, task_id] = /now as background task (\S+)\./.exec(answer) ?? [];
  expect(await use('project_task_list', {})).toBe(`${task_id}: running, ${command}`);
  await use('project_shell', { command: 'touch go' });
  const output = await use('project_task_output', { task_id, block: true });
  expect(output).toBe(`${task_id}: completed, ${command}\nbegun\ndone`);
});

it('the progress of a running command contains only complete lines', async () => {
  // The shell's `printf` turns `%%` into a percent sign and `\r` into a carriage return. The
  // output first stops in the middle of the word "value".
  const command =
    "printf '10%%\\r20%%\\rhalf a va'; until [ -e go ]; do sleep 0.05; done; echo lue";
  // This isn't awaited yet, because the command can't end before the test has created the file
  // `go`.
  const ended = use('project_shell', { command, timeout_ms });
  await vi.waitFor(() => expect(progress).toHaveBeenCalledWith('20%'), timeout_ms);
  await writeFile(join(folder, 'go'), '');
  await ended;
  expect(progress).not.toHaveBeenCalledWith(expect.stringMatching(/va$/));
});

it('a command is stopped after the time limit that the agent has set', async () => {
  // Unlike the default wait, an explicit limit stops the command, so no background task remains.
  const answer = await use('project_shell', { command: 'echo begun; sleep 60', timeout_ms: 500 });
  expect(answer).toContain('The command timed out and was stopped.');
  expect(tasks.list('c1')).toEqual([]);
});

it('if the output of a command is long, the answer says where to find all of it', async () => {
  const answer = await use('project_shell', { command: 'seq 20000', timeout_ms });
  const [, path] = /is in (\S+)\. Search it/.exec(answer) ?? [];
  expect(await use('project_shell', { command: `sed -n 10000p ${path}`, timeout_ms })).toMatch(
    /^10000\n/,
  );
});

it('the output and the errors of a command are returned in their original order', async () => {
  const command = 'for n in 1 2 3 4 5 6; do echo $n; echo error $n >&2; done; exit 3';
  const lines = [1, 2, 3, 4, 5, 6].map((n) => `${n}\nerror ${n}\n`).join('');
  expect(await use('project_shell', { command, timeout_ms })).toBe(`${lines}Exit code 3.`);
});

it('a command that would open an editor does not wait for it', async () => {
  // The `#` turns the file name that git appends into a shell comment. An editor that was really
  // opened would block for 1000 seconds.
  vi.stubEnv('GIT_SEQUENCE_EDITOR', 'sleep 1000 #');
  onTestFinished(() => void vi.unstubAllEnvs());
  const git = 'git -c user.name=Ann -c user.email=ann@example.com';
  // With `HOME` set to the temporary folder, the global git settings are written there and not to
  // the user's own.
  const command = [
    'export HOME=$PWD',
    'git config --global sequence.editor "sleep 1000 #"',
    'git config --global core.editor "sleep 1000 #"',
    'git init -q .',
    `${git} commit -q --allow-empty -m One`,
    `${git} commit -q --allow-empty -m Two`,
    `${git} commit -q --amend --allow-empty`,
    `${git} rebase -q -i --root`,
    'git log --format=%s',
  ].join(' && ');
  // The log lists the newest commit first. Amending without an editor has kept the message "Two".
  expect(await use('project_shell', { command, timeout_ms })).toMatch(/^Two\nOne\nExit code 0\.$/m);
});

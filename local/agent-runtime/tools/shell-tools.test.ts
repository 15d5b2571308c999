import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolder } from '../../../base/node/remove-folder-fixture';
import { EventStream } from '../event-stream';
import type { ToolUse } from './agent-tool';
import { ProjectTasks } from './project-tasks';
import { createShellTools } from './shell-tools';

let folder: string;
let tasks: ProjectTasks;
let use: (name: string, input: Record<string, unknown>) => Promise<string>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-tools-'));
  tasks = new ProjectTasks(new EventStream((text) => text), join(folder, 'output'));
  const tools = createShellTools(tasks, 300);
  use = async (name, input) => {
    const tool = tools.find((candidate) => candidate.name === name);
    const around = {
      ...{ conversationId: 'c1', folder, signal: AbortSignal.any([]) },
      ...{ progress() {}, gitSettingsFor: async () => ({}), followMerge: async () => '' },
    };
    return (await tool?.run(input, around as unknown as ToolUse))?.text ?? '';
  };
});
afterEach(async () => {
  await tasks.stopAll();
  await removeFolder(folder);
});

it('lets a long command go on in the background', async () => {
  const command = 'echo begun; until [ -e go ]; do sleep 0.05; done; echo done';
  const answer = await use('project_shell', { command });
  const [, task_id] = /now as background task (\S+)\./.exec(answer) ?? [];
  expect(await use('project_task_list', {})).toBe(`${task_id}: running, ${command}`);
  await use('project_shell', { command: 'touch go' });
  const output = await use('project_task_output', { task_id, block: true });
  expect(output).toBe(`${task_id}: completed, ${command}\nbegun\ndone`);
});

it('stops a command at the time that the agent gave it', async () => {
  const answer = await use('project_shell', { command: 'echo begun; sleep 60', timeout_ms: 500 });
  expect(answer).toContain('The command ran out of time and was stopped.');
  expect(tasks.list('c1')).toEqual([]);
});

it('says where the whole of a long output is', async () => {
  const timeout_ms = 20_000;
  const answer = await use('project_shell', { command: 'seq 20000', timeout_ms });
  const [, path] = /is in (\S+); a command/.exec(answer) ?? [];
  expect(await use('project_shell', { command: `sed -n 10000p ${path}`, timeout_ms })).toMatch(
    /^10000\n/,
  );
});

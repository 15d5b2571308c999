/*
 * Runs the task board tools against a test service that is started once for all tests. Each test
 * gets a new project with its own tools, so its board is empty and its task IDs start at T-1. Most
 * tests call the tools through the helpers `use` and `change`, then compare the text that the
 * agent would get. Where a test needs a change that the agent doesn't know about, it sends the
 * request directly as the host.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { startTestService, type TestCaller, type TestService } from '../../cloud/test-service';
import { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import type { AgentTool, ToolCallContext } from './agent-tool';
import { createTaskBoardTools } from './task-board-tools';

let service: TestService;
let host: TestCaller;
let tools: AgentTool[];
let base: string;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
});
afterAll(() => service.close());
beforeEach(async () => {
  const { id } = await host.json<{ id: string }>('POST', '/projects', { name: 'notes' });
  base = `/projects/${id}/tasks`;
  // The cast allows a partial object: these tests supply nothing but the current access token.
  const signedIn = { current: { version: 1, accessToken: host.token } } as Credentials;
  const requests = new CloudRequests(signedIn, () => {});
  requests.baseUrl = service.address;
  tools = createTaskBoardTools(id, requests, () => false);
});

async function use(name: string, input: Record<string, unknown> = {}) {
  const tool = tools.find((candidate) => candidate.name === name);
  if (!tool) throw new Error(`There is no ${name}.`);
  const answer = await tool.run(input, { signal: new AbortController().signal } as ToolCallContext);
  return answer;
}
/**
 * Takes the changes as separate arguments and sends them in a single call, since the tests depend
 * on how changes within one call affect each other.
 */
const change = (...changes: object[]) => use('change_task_board', { changes });

it('an agent can change several tasks in one call if it has read their latest versions', async () => {
  const added = await change(
    { action: 'add', title: 'Read notes', description: 'All of them' },
    { action: 'add', title: 'Write notes', status: 'in_progress' },
  );
  expect(added).toMatchObject({ summary: '2 of 2 done', failed: false });
  const { text } = await use('read_task_board');
  expect(text).toBe(
    'backlog:\nT-1 (version 1): Read notes\n\nin_progress:\nT-2 (version 1): Write notes',
  );

  // All three changes to T-1 pass version 1, the one that was read above, although each raises the
  // version: the edit to 2, the move to 3 and the link to 4. The lower-case “t-1” shows that the
  // case of an ID doesn't matter.
  const moved = await change(
    { action: 'edit', task: 'T-1', version: 1, acceptance_criteria: ['None is left'] },
    { action: 'move', task: 't-1', version: 1, status: 'done' },
    {
      action: 'link_pull_request',
      task: 'T-1',
      version: 1,
      repository: 'ann/notes',
      pull_request: 7,
    },
    { action: 'archive', task: 'T-2', version: 1 },
  );
  expect(moved.text).toContain('move t-1 to done. It is T-1, version 3.');
  expect(moved.failed).toBe(false);
  expect((await use('read_task_board', { task: 'T-1' })).text).toBe(
    'T-1 (version 4): Read notes\nStatus: done\nAll of them\n- None is left\nPull request ann/notes#7: state unknown',
  );
});

it('if changes to the task board fail, the answer gives the reason for each of them', async () => {
  await change({ action: 'add', title: 'Read notes' });
  const [task] = (await host.json<{ tasks: { id: string }[] }>('GET', base)).tasks;
  // Moves the task without the tools, which raises its version to 2. The version 1 that the agent
  // passes below is then outdated.
  await host.json('POST', `${base}/${task?.id}/move`, {
    expected_version: 1,
    target_status: 'review',
  });
  const answer = await change(
    { action: 'move', task: 'T-1', version: 1, status: 'done' },
    { action: 'archive', task: 'T-9', version: 1 },
    { action: 'add', title: ' ' },
    { action: 'add', title: 'Write notes' },
  );
  // A refused change doesn't stop the ones after it: the first three fail for different reasons,
  // and the fourth is still made.
  expect(answer).toMatchObject({ failed: true, summary: '1 of 4 done' });
  expect(answer.text.split('\n')).toEqual([
    'Not done: move T-1 to done. This task has changed. Check it, then try again.',
    'Not done: archive T-9. The board has no task T-9.',
    'Not done: add “ ”. A task needs a title.',
    'Done: add “Write notes”. It is T-2, version 1.',
  ]);
});

it('if an argument for a change to the task board is missing, the error message names the argument', async () => {
  await change({ action: 'add', title: 'Read notes' });
  // Each change lacks exactly one required argument, in the order of the names expected below. The
  // link has no repository either, but that one is optional.
  const { text } = await change(
    { action: 'move', task: 'T-1', status: 'done' },
    { action: 'move', task: 'T-1', version: 1 },
    { action: 'archive', version: 1 },
    { action: 'link_pull_request', task: 'T-1', version: 1 },
    { action: 'add' },
  );
  expect(text.match(/“\w+” is missing/g)).toEqual(
    ['version', 'status', 'task', 'pull_request', 'title'].map((name) => `“${name}” is missing`),
  );
});

it('the permission request for several changes to the task board lists every change', () => {
  const changes = [
    { action: 'add', title: 'Read notes' },
    { action: 'move', task: 'T-4', version: 2, status: 'in_progress' },
  ];
  const tool = tools.find(({ name }) => name === 'change_task_board');
  expect(tool?.view({ changes })).toMatchObject({
    reach: 'project',
    target: 'the task board: add “Read notes”, move T-4 to in progress',
  });
});

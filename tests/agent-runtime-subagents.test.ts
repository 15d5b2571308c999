/*
 * Checks how a subagent in the conversation `child` shares permissions, folders and files with its
 * parent agent in the conversation `parent`. `begin` plays the cloud service and starts a child
 * turn directly, whereas a `delegate` line in a parent's prompt makes the runtime request a
 * subagent from the service. No provider key is configured, so prompts consist of commands, one
 * per line, that the built-in model carries out. Where permission is needed, a turn stops until
 * the test has fetched the question with `question` and answered it with `respond`.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { SimulatedCloudService, StartedRuntime } from './agent-runtime-fixture';
import { eventually } from './eventually';

let service: SimulatedCloudService;
let runtime: StartedRuntime;
let project: string;
const made = (name: string) => existsSync(join(project, name));

beforeEach(async () => {
  project = await realpath(await mkdtemp(join(tmpdir(), 'agent-project-')));
  service = new SimulatedCloudService();
  await service.start();
  service.conversations.set('parent', { folder: project, permissionMode: 'ask_first' });
  runtime = await StartedRuntime.start();
  await runtime.configure(service, { paths: [project] });
});
afterEach(async () => {
  await runtime.stop();
  await service.stop();
  await removeFolderWithRetries(project);
});

/** Simulates the cloud service's request to start a subagent with the given prompt. */
function begin(id: string, content: string, author_id = 'user-1'): void {
  // The start message is created from the ID alone, so the command has to be stored with the
  // service first.
  service.commands.push({
    command_id: id,
    conversation_id: 'child',
    kind: 'send',
    author_id,
    content,
    created_at: new Date().toISOString(),
    metadata: { delegation: { title: 'Look' } },
  });
  // The parent's ID ties the child to the other chat. The cast gets this additional field past the
  // parameter type.
  service.send({ ...service.createStartMessage(id), parent_conversation_id: 'parent' } as never);
}
const questions = () => runtime.events.filter(({ type }) => type === 'sidecar.permission_request');
/**
 * Waits until exactly `number` questions have arrived since the runtime started, and returns the
 * newest. It fails once there are more, so tests have to fetch the questions in order.
 */
const question = (number: number): Promise<Record<string, unknown>> =>
  eventually(() => {
    expect(questions()).toHaveLength(number);
    return questions()[number - 1] ?? {};
  });
/**
 * Permits a single use only, so the next command that needs permission leads to a new question.
 */
const respond = ({ requestId }: Record<string, unknown>, allowed: boolean) =>
  runtime.call('respondPermission', {
    requestId: String(requestId),
    reason: '',
    allowed,
    choiceId: allowed ? 'allow_once' : '',
  });
const saidIn = async (id: string) => JSON.stringify((await service.waitForTurnEnd(id)).units);

it("a subagent asks for permission in its parent's chat, and works in the folder of that chat", async () => {
  begin('refused', 'run touch refused');
  const first = await question(1);
  expect(first).toMatchObject({
    conversationId: 'parent',
    command: 'touch refused',
    delegatedTitle: 'Look',
  });
  await respond(first, false);
  expect(await saidIn('refused')).toContain('The user did not allow this.');

  // This prompt doesn't come from `user-1`, and the question has to say who is asking.
  begin('guests', 'run touch guests', 'user-2');
  const second = await question(2);
  expect(second).toMatchObject({ askedBy: 'Colin (colin@example.com)', conversationId: 'parent' });
  await respond(second, true);
  await service.waitForTurnEnd('guests');
  expect([made('refused'), made('guests')]).toEqual([false, true]);
  // Two child turns have run, but the place to work in was requested once, and for the parent.
  // `toMatchObject` also compares the length of an array, so a second request would fail here.
  expect(service.placesAsked).toMatchObject([{ conversation_id: 'parent' }]);

  begin('server', 'start sleep 60');
  await respond(await question(3), true);
  await service.waitForTurnEnd('server');
  // The child started the task, but it is listed under the parent's conversation and therefore
  // ends when that one is deleted.
  const place = { projectPath: project, conversationId: 'parent' };
  const { tasks } = await runtime.call('listBackgroundTasks', place);
  expect(tasks).toMatchObject([{ command: 'sleep 60', status: 'running' }]);

  service.send({ type: 'conversation.deleted', conversation_id: 'parent' });
  await eventually(async () =>
    expect(await runtime.call('listBackgroundTasks', place)).toEqual({ tasks: [] }),
  );

  // A subagent isn't offered the tool for delegating, so it can't start subagents of its own.
  begin('further', 'delegate Look: list .');
  expect(await saidIn('further')).toContain('There is no tool delegate_task.');
});

it("when a subagent makes the chat's first change, its parent agent also moves to the new worktree", async () => {
  const worktree = join(project, 'worktree');
  await mkdir(worktree);
  service.conversations.set('parent', { folder: project, worktree, permissionMode: 'ask_first' });
  // The parent waits at its first line while the child writes notes.txt to the worktree. The file
  // never exists in the project folder, so the parent's last line can read it only after moving to
  // the worktree.
  await runtime.submit('parent', 'turn', 'run touch never\nread gone.txt\nread notes.txt');
  const own = await question(1);
  begin('change', 'write notes.txt: of the child');
  await respond(await question(2), true);
  await service.waitForTurnEnd('change');
  await respond(own, false);
  const said = await saidIn('turn');
  expect(said).toContain('of the child');
  expect(said).toContain('This chat now works in its own worktree');
});

it('a parent agent moves to the new worktree of its subagent even while it waits for permission', async () => {
  const worktree = join(project, 'worktree');
  await mkdir(worktree);
  service.conversations.set('parent', { folder: project, worktree, permissionMode: 'ask_first' });
  const capability = { type: 'preview', version: 'v1', isolation_mode: 'desktop_owned' };
  const stop = { name: 'preview_stop', description: 'Stop.', owner: 'desktop', capability };
  // Configures the running runtime a second time, now with a desktop tool whose arguments will
  // reveal the folder the parent works in.
  await runtime.configure(service, { paths: [project], additionalTools: [stop] });
  await runtime.submit('parent', 'turn', 'use preview_stop {}');
  const own = await question(1);
  begin('change', 'write notes.txt: of the child');
  await respond(await question(2), true);
  await service.waitForTurnEnd('change');
  await respond(own, true);
  const { args } = await runtime.event('sidecar.desktop_tool_request');
  // The question was asked before the child's change, but the tool runs after it. The folder must
  // therefore be determined after the permission, not along with the question.
  expect(args).toMatchObject({ project_path: worktree });
});

it("an agent can't overwrite changes of its subagent that it hasn't read", async () => {
  // With full access no questions come up, so the turns can be awaited directly.
  service.conversations.set('parent', { folder: project, permissionMode: 'full_access' });
  await writeFile(join(project, 'notes.txt'), 'old\n');
  await runtime.submit('parent', 'read', 'read notes.txt');
  await service.waitForTurnEnd('read');
  begin('change', 'read notes.txt\nwrite notes.txt: of the child');
  await service.waitForTurnEnd('change');
  // The parent did read the file, but before the child changed it. Having read it once isn't
  // enough: the write must be refused, and the child's text must remain.
  await runtime.submit('parent', 'write', 'write notes.txt: of the parent');
  expect(await saidIn('write')).toContain('has changed since you read it');
  expect(await readFile(join(project, 'notes.txt'), 'utf8')).toBe('of the child\n');
});

it('a subagent is started only once, even if the response to its start is lost', async () => {
  service.lostAnswers = 2;
  await runtime.submit('parent', 'turn', 'delegate Look: list .');
  expect(await saidIn('turn')).toContain('The agent has started.');
  // Two lost answers and one that arrives make three requests. They share one ID, by which the
  // service can tell that they mean the same subagent.
  expect(service.delegations).toHaveLength(3);
  expect(new Set(service.delegations.map(({ id }) => id)).size).toBe(1);
  expect(service.delegations[0]).toMatchObject({
    request_turn_id: 'turn',
    asked_by_command_id: 'turn',
    title: 'Look',
    task: 'list .',
  });
});

it('a subagent is attributed to the user who sent the last steering message to its parent agent', async () => {
  service.conversations.set('parent', { folder: project, permissionMode: 'full_access' });
  // The loop keeps the turn busy until the file `go` exists, so that the steering message arrives
  // during a step.
  await runtime.submit('parent', 'turn', 'run touch begun; until test -e go; do sleep 0.05; done');
  await eventually(() => expect(made('begun')).toBe(true));
  const steering = { conversation_id: 'parent', kind: 'interrupt', author_id: 'user-2' } as const;
  service.send({
    type: 'turn.steer',
    conversation_id: 'parent',
    command_id: 'turn',
    author_has_left: true,
    command: {
      ...steering,
      command_id: 'guests',
      content: 'delegate Look: list .',
      metadata: {},
      created_at: new Date().toISOString(),
    },
  });
  await service.waitForDelivery();
  // Must come after the delivery, or the turn could end before the steering message reaches it.
  await writeFile(join(project, 'go'), '');
  await service.waitForTurnEnd('turn');
  // The turn remains that of the parent, while the author is taken from the steering message,
  // including the note that this user has left.
  expect(service.delegations).toMatchObject([
    { request_turn_id: 'turn', asked_by_command_id: 'guests', author_had_left: true },
  ]);
});

/*
 * Plays through the life of subagents against a test service, with the test acting as the runtime:
 * it takes the messages that start or stop turns, reports progress, and then checks what the
 * service sends next or stores in the chat. Each test gets a new service with a project, a chat
 * and a connected runtime, all kept in shared variables. Most tests begin with `delegate`, which
 * leaves the chat's turn streaming while a subagent is requested. The start of the subagent must
 * be taken from the runtime before a test can check the start of a later turn.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { addTestProjectMember } from '../git-host/git-host-fixture';
import {
  connectRuntimeToTestService,
  createTestCheckout,
  startTestService,
  type TestCaller,
  type TestService,
} from '../test-service';

interface Run {
  id: string;
  status: string;
  child_conversation_id: string;
}

const MODEL = { provider: 'anthropic', model_id: 'opus' };

let service: TestService;
let host: TestCaller;
let guest: TestCaller;
let runtime: Awaited<ReturnType<typeof connectRuntimeToTestService>>;
let projectId: string;
let chat: string;

/**
 * Replaces the shared `runtime` but keeps the runtime's name. After a restart of the service,
 * tests call this before they wait for further turns.
 */
const linkRuntime = async () => {
  runtime = await connectRuntimeToTestService(service, host, 'runtime-of-desk');
};
beforeEach(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
  const project = await host.json<{ id: string; checkout_binding_id: string }>(
    'POST',
    '/projects',
    { name: 'shop', checkout: createTestCheckout('desk', 'shop') },
  );
  projectId = project.id;
  const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {
    project_id: project.id,
    checkout_binding_id: project.checkout_binding_id,
    permission_mode: 'project_access',
  });
  chat = id;
  await linkRuntime();
});
afterEach(() => service.close());

const prompt = (by: TestCaller, command_id: string, metadata = {}) =>
  by.json('POST', `/agents/conversation-actors/${chat}/commands`, {
    command: { command_id, kind: 'send', content: 'Tidy the drafts', metadata },
  });
/**
 * Returns the raw response so that tests can also check rejected requests. The host sends the
 * request in every case, even if `turn` belongs to the guest. The task has two lines because the
 * list of delegations is expected to show only the first one as a preview.
 */
const askFor = (id: string, turn = 'turn', parent = chat, author_had_left = false) =>
  host.request('POST', `/agents/conversations/${parent}/delegations`, {
    id,
    request_turn_id: turn,
    asked_by_command_id: turn,
    title: 'Find drafts',
    role: 'Explorer',
    task: 'Search for zebras.\nSay where.',
    author_had_left,
  });
/** Starts a turn whose agent starts a subagent. */
async function delegate(by = host): Promise<Run> {
  // This turn is left open, so a subagent's result can't start as the chat's next turn yet. Tests
  // that end the turn later report 2, after the 1 used here.
  await prompt(by, 'turn', { model_selection: MODEL });
  await runtime.next('turn.start');
  runtime.report(chat, 'turn', 1, 'streaming');
  return (await (await askFor('run')).json()) as Run;
}
const runsOf = (caller: TestCaller) =>
  caller.json<{ delegations: Run[] }>('GET', `/agents/conversations/${chat}/delegations`);
const readCommands = async () => {
  const path = `/agents/conversation-actors/${chat}/projection`;
  const { commands } = await host.json<{
    commands: { command: { command_id: string }; assistant_message_id: string }[];
  }>('GET', path);
  return commands;
};
const commandIds = async () => (await readCommands()).map(({ command }) => command.command_id);
const answerOf = async (id: string) =>
  (await readCommands()).find(({ command }) => command.command_id === id)?.assistant_message_id;
/**
 * The ID of the subagent's prompt is built from the ID of its conversation, so a test can end a
 * subagent without having kept the command from `turn.start`.
 */
const endChild = (child: Run, status: 'completed' | 'failed' = 'completed', text = 'In zoo.ts') =>
  runtime.report(
    child.child_conversation_id,
    `delegated:${child.child_conversation_id}`,
    2,
    status,
    text,
  );

it('a subagent works while the chat continues, and sends its result to the chat exactly once', async () => {
  const run = await delegate();
  const child = run.child_conversation_id;
  // The subagent's command takes over the author and the model of the turn that asked for it,
  // although the request in `askFor` mentions neither.
  expect(await runtime.next('turn.start')).toMatchObject({
    parent_conversation_id: chat,
    command: { conversation_id: child, author_id: host.id, metadata: { model_selection: MODEL } },
  });
  // Repeats the request, as if the first response had been lost.
  expect(await (await askFor('run')).json()).toMatchObject({ child_conversation_id: child });
  expect((await runsOf(host)).delegations).toMatchObject([
    { id: 'run', status: 'running', title: 'Find drafts', task_preview: 'Search for zebras.' },
  ]);
  expect(await host.json('GET', `/chat/conversations/${child}`)).toMatchObject({
    lineage: { relationship: 'subagent', parent_conversation_id: chat },
    permission_mode: 'project_access',
    host_runtime: { workspace_path: '/home/shop' },
  });
  // Here the subagent's own conversation is the parent in the request, which is answered with a
  // conflict.
  expect((await askFor('more', 'turn', child)).status).toBe(409);

  // The subagent finishes while the chat's turn is still streaming. Its result becomes the next
  // turn after that turn has completed, and `request_turn_id` links it to the answer of the turn
  // that asked.
  endChild(run);
  const answer = await answerOf('turn');
  runtime.report(chat, 'turn', 2, 'completed', 'They work on it.');
  expect(await runtime.next('turn.start')).toMatchObject({
    command: {
      command_id: 'delegation:run',
      author_id: host.id,
      content: 'In zoo.ts',
      metadata: { actor_origin: 'delegation_completion', request_turn_id: answer },
    },
  });
  runtime.report(chat, 'delegation:run', 1, 'completed', 'All is found.');
  // The result is stored as a command in the chat, like a prompt. The title and the preview must
  // still come from what the user wrote, not from “In zoo.ts”.
  await vi.waitFor(async () =>
    expect(await host.json('GET', `/chat/conversations/${chat}`)).toMatchObject({
      title: 'Tidy the drafts',
      last_user_prompt_preview: 'Tidy the drafts',
    }),
  );
  // At each start, the service looks for unsent results. The command `delegation:run` already
  // exists in the chat, so the restart must not add a second one.
  await service.restart();
  expect(await commandIds()).toEqual(['turn', 'delegation:run']);

  const list = await host.json<{ total: number }>('GET', '/chat/conversations');
  expect(list.total).toBe(1);
  // The queries cover the task, the answer and the title. “zoo” also occurs in the command that
  // brought the result to the chat, so that command must not be found either. Each query is part
  // of the compared value, so a failure shows which one it was.
  for (const query of ['zebras', 'zoo', 'Find drafts']) {
    expect([query, await host.json('POST', '/chat/search', { query })]).toEqual([
      query,
      { results: [] },
    ]);
  }
});

it('a subagent’s result that could not be stored is sent again after a restart', async () => {
  const run = await delegate();
  await runtime.next('turn.start');
  // Refuses only the command that carries the result. The end of the subagent itself can still be
  // stored, which is why its status becomes “failed” below.
  const isResult = "INSERT ON conversation_commands WHEN new.command_id = 'delegation:run'";
  await service.refuseWrite(isResult, async () => {
    endChild(run, 'failed', 'Half');
    await vi.waitFor(async () =>
      expect((await runsOf(host)).delegations).toMatchObject([{ status: 'failed' }]),
    );
    // Restarts while the write is still refused, so the attempt at startup fails too. The result
    // must remain unsent rather than get lost. The restart after this block then delivers it
    // without waiting for the ten-second retry.
    await service.restart();
    expect(await commandIds()).toEqual(['turn']);
  });
  await service.restart();
  await vi.waitFor(async () => expect(await commandIds()).toEqual(['turn', 'delegation:run']));
});

it('a subagent counts as failed if its runtime was restarted', async () => {
  const run = await delegate();
  await runtime.next('turn.start');
  runtime.report(
    run.child_conversation_id,
    `delegated:${run.child_conversation_id}`,
    1,
    'streaming',
  );
  await runtime.next('turn.stored');
  // Both the chat's turn and the subagent are streaming when the connection closes. The first
  // start after reconnecting is the subagent's result, so neither of the two is simply continued.
  runtime.close();
  await linkRuntime();
  expect((await runtime.next('turn.start')).command.command_id).toBe('delegation:run');
  expect((await runsOf(host)).delegations).toMatchObject([{ status: 'failed' }]);
});

it('a subagent that the user has stopped sends no result, and the next turn’s history says so', async () => {
  const run = await delegate();
  await runtime.next('turn.start');
  const path = `/agents/conversations/${chat}/delegations/run/cancel`;
  // The first request only asks the runtime to stop, so the status is still “running”. It changes
  // once the runtime has reported the cancellation. The same request is repeated to read the
  // status, so canceling twice must be harmless.
  expect(await host.json('POST', path)).toMatchObject({ status: 'running' });
  const stop = await runtime.next('turn.stop');
  expect(stop.conversation_id).toBe(run.child_conversation_id);
  runtime.report(stop.conversation_id, stop.command_id, 2, 'canceled');
  await vi.waitFor(async () =>
    expect(await host.json('POST', path)).toMatchObject({ status: 'canceled' }),
  );
  await service.restart();
  // A canceled subagent is not among the unsent results, so the restart adds no command. The agent
  // learns of the stop from an entry in the history of the next turn instead.
  expect(await commandIds()).toEqual(['turn']);
  await linkRuntime();
  await prompt(host, 'next');
  expect((await runtime.next('turn.start')).history).toMatchObject([
    { command_id: 'turn' },
    {
      prompt: 'The user has stopped the subagent “Find drafts”. It will not send a result.',
      is_result: true,
    },
  ]);
});

it('if a turn is stopped, its subagents are stopped and their results are discarded', async () => {
  const run = await delegate();
  const first = (await runtime.next('turn.start')).command;
  // The exact comparison also shows that `author_had_left` is left out if it is false.
  expect(first.metadata.delegation).toEqual({ title: 'Find drafts' });
  // Together with “run”, the test now covers three cases: “found” ends before the stop and its
  // result already waits in the chat, “run” ends by itself after the stop, and “slow” is canceled.
  await askFor('found');
  const { command } = await runtime.next('turn.start');
  await askFor('slow');
  const slow = await runtime.next('turn.start');
  runtime.report(command.conversation_id, command.command_id, 1, 'completed', 'In zoo.ts');
  await vi.waitFor(async () => expect(await commandIds()).toContain('delegation:found'));
  await host.json('POST', `/agents/conversation-actors/${chat}/commands`, {
    command: { command_id: 'stop', kind: 'cancel', content: '', target_command_id: 'turn' },
  });
  expect((await runtime.next('turn.stop')).conversation_id).toBe(chat);
  // Subagents become unwanted only when the command that asked for them has the state “canceled”.
  // So this report has to arrive before the service stops them. The two stop messages may come in
  // either order, hence the sorting.
  runtime.report(chat, 'turn', 2, 'canceled');
  const stopped = [await runtime.next('turn.stop'), await runtime.next('turn.stop')];
  expect(stopped.map(({ conversation_id }) => conversation_id).sort()).toEqual(
    [run.child_conversation_id, slow.command.conversation_id].sort(),
  );
  // Lets one subagent finish by itself just before the request to stop takes effect.
  endChild(run);
  runtime.report(slow.command.conversation_id, slow.command.command_id, 2, 'canceled');
  await vi.waitFor(async () =>
    expect((await runsOf(host)).delegations.map(({ status }) => status).sort()).toEqual([
      'canceled',
      'completed',
      'completed',
    ]),
  );
  await service.restart();
  await linkRuntime();
  await prompt(host, 'next');
  // The waiting result of “found” and the late result of “run” would both have come before this
  // prompt. That “next” starts first shows that both were discarded.
  expect((await runtime.next('turn.start')).command.command_id).toBe('next');
});

it('a subagent has the rights of the user who requested the subagent, and is visible only to people who can read the chat', async () => {
  const run = await delegate();
  const child = `/chat/conversations/${run.child_conversation_id}`;
  // People without access get a 404, as if the conversation and the delegation didn't exist.
  for (const path of [child, `/agents/conversations/${chat}/delegations/run`]) {
    expect((await guest.request('GET', path)).status).toBe(404);
  }
  await addTestProjectMember(host, guest, projectId);
  expect((await guest.request('GET', child)).status).toBe(200);

  await runtime.next('turn.start');
  runtime.report(chat, 'turn', 2, 'completed');
  // Clients must not be able to mark their own prompts as a subagent's result.
  await prompt(guest, 'guests-turn', { actor_origin: 'delegation_completion' });
  expect((await runtime.next('turn.start')).command.metadata).toEqual({});
  // The host sends this request, but the turn belongs to the guest. The subagent's author must
  // follow the turn, not the sender.
  await askFor('guests-run', 'guests-turn');
  expect((await runtime.next('turn.start')).command.author_id).toBe(guest.id);
});

it('a subagent’s result is attributed to the collaborator who has steered the subagent', async () => {
  await addTestProjectMember(host, guest, projectId);
  const run = await delegate();
  const child = run.child_conversation_id;
  const { command } = await runtime.next('turn.start');
  const say = (by: TestCaller, command_id: string) =>
    by.json('POST', `/agents/conversation-actors/${child}/commands`, {
      command: {
        command_id,
        kind: 'interrupt',
        content: 'Say: push it',
        metadata: {},
        expected_active_command_id: command.command_id,
      },
    });
  // The host has started the subagent and also steers it last, after the guest. So neither the
  // first nor the latest author explains the expected result: one message from the collaborator is
  // enough to attribute it to the collaborator.
  for (const [by, steering_command_id] of [
    [guest, 'his'],
    [host, 'mine'],
  ] as const) {
    await say(by, steering_command_id);
    await runtime.next('turn.steer');
    // The runtime confirms each steering message. Without this confirmation, the message would not
    // count as part of the running turn.
    runtime.send({
      type: 'turn.steered',
      conversation_id: child,
      steering_command_id,
      command_id: command.command_id,
    });
  }
  endChild(run, 'completed', 'Push it');
  runtime.report(chat, 'turn', 2, 'completed', 'They work on it.');
  expect((await runtime.next('turn.start')).command).toMatchObject({
    command_id: 'delegation:run',
    author_id: guest.id,
  });
});

it('a subagent’s result is discarded if the user for whom it worked has left the chat', async () => {
  await addTestProjectMember(host, guest, projectId);
  await prompt(guest, 'turn');
  await runtime.next('turn.start');
  runtime.report(chat, 'turn', 1, 'streaming');
  await runtime.next('turn.stored');
  await host.json('DELETE', `/projects/${projectId}/members/${guest.id}`);
  // The guest is still the author of the running turn but no longer has a role in the chat.
  // `author_had_left` is false here because the guest left only after the turn had begun, so the
  // role is checked before the result is sent, and the result is dropped.
  const run = (await (await askFor('run')).json()) as Run;
  await runtime.next('turn.start');
  endChild(run);
  // Waits until the subagent's end is stored before the chat's turn ends. Otherwise, the result
  // could be missing merely because the subagent hadn't finished yet.
  await vi.waitFor(async () =>
    expect((await runsOf(host)).delegations).toMatchObject([{ status: 'completed' }]),
  );
  runtime.report(chat, 'turn', 2, 'completed');
  await prompt(host, 'next');
  expect((await runtime.next('turn.start')).command.command_id).toBe('next');
});

it('after the host has retried a prompt from a collaborator who has left, the results of subagents still arrive in the chat', async () => {
  await addTestProjectMember(host, guest, projectId);
  await prompt(guest, 'first');
  await runtime.next('turn.start');
  runtime.report(chat, 'first', 1, 'completed');
  await runtime.next('turn.stored');
  await host.json('DELETE', `/projects/${projectId}/members/${guest.id}`);

  await prompt(host, 'turn', { retry_of_command_id: 'first' });
  expect(await runtime.next('turn.start')).toMatchObject({ author_has_left: true });
  // The guest had already left when the host retried the prompt. Passing true records this with
  // the subagent's command, and the check of the author's role is then skipped when the result is
  // sent.
  const run = (await (await askFor('run', 'turn', chat, true)).json()) as Run;
  await runtime.next('turn.start');
  await host.json('POST', `/agents/conversation-actors/${chat}/commands`, {
    command: {
      command_id: 'more',
      kind: 'interrupt',
      content: 'Tidy the drafts',
      expected_active_command_id: 'turn',
      metadata: { retry_of_command_id: 'first' },
    },
  });
  expect(await runtime.next('turn.steer')).toMatchObject({
    command: { author_id: guest.id },
    author_has_left: true,
  });
  // The runtime never confirmed that it took “more” into the running turn. So “more” starts as a
  // turn of its own when “turn” completes, and the subagent's result follows after it.
  runtime.report(chat, 'turn', 1, 'completed');
  endChild(run);
  expect(await runtime.next('turn.start')).toMatchObject({
    command: { command_id: 'more' },
    author_has_left: true,
  });
  runtime.report(chat, 'more', 1, 'completed');
  expect(await runtime.next('turn.start')).toMatchObject({
    command: { command_id: 'delegation:run', author_id: guest.id },
    author_has_left: true,
  });
});

it('a subagent of an archived chat starts after the chat was restored', async () => {
  await prompt(host, 'turn');
  await runtime.next('turn.start');
  runtime.report(chat, 'turn', 1, 'completed');
  await runtime.next('turn.stored');
  // After the restart no runtime is connected, so the subagent that is requested next has to wait.
  // The runtime connects while the chat is archived, and the change back to “active” must then let
  // the subagent start.
  await service.restart();
  const run = (await (await askFor('run')).json()) as Run;
  const put = (status: string) => host.json('PATCH', `/chat/conversations/${chat}`, { status });
  await put('archived');
  await linkRuntime();
  await put('active');
  const { command } = await runtime.next('turn.start');
  expect(command.conversation_id).toBe(run.child_conversation_id);
});

it('the subagents of a chat are stopped when it is archived, even if the first attempt fails', async () => {
  const run = await delegate();
  await runtime.next('turn.start');
  const archive = () =>
    host.request('PATCH', `/chat/conversations/${chat}`, { status: 'archived' });
  // Makes the first attempt fail in the middle of archiving. The chat must still be active
  // afterwards, so that the same request can be repeated and stops everything.
  await service.refuseWrite('INSERT ON conversation_actors', async () =>
    expect((await archive()).status).toBe(500),
  );
  expect(await host.json('GET', `/chat/conversations/${chat}`)).toMatchObject({ status: 'active' });
  expect((await archive()).status).toBe(200);
  const stopped = [await runtime.next('turn.stop'), await runtime.next('turn.stop')];
  // The order is part of the expectation here: the chat's own turn is stopped before its subagent.
  expect(stopped.map(({ conversation_id }) => conversation_id)).toEqual([
    chat,
    run.child_conversation_id,
  ]);
});

it('the subagents of a deleted chat are stopped and deleted', async () => {
  const run = await delegate();
  await runtime.next('turn.start');
  await host.json('DELETE', `/chat/conversations/${chat}`);
  const stopped = [await runtime.next('turn.stop'), await runtime.next('turn.stop')];
  const child = run.child_conversation_id;
  expect(stopped.map(({ conversation_id }) => conversation_id).sort()).toEqual(
    [chat, child].sort(),
  );
  expect((await host.request('GET', `/chat/conversations/${child}`)).status).toBe(404);
  // The runtime may report the end of a turn whose conversation is already gone. The service has
  // to cope with this, and a new subagent for the deleted chat must be refused.
  endChild(run);
  await runtime.next('turn.stored');
  expect((await askFor('late')).status).toBe(404);
});

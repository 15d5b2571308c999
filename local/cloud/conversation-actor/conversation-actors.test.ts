/*
 * Drives the conversation actors from outside: tests post commands over HTTP as named users,
 * simulated agent runtimes receive the resulting turns over a socket and report on them, and
 * assertions read the outcome from receipts, projections and runtime messages. In tests that use
 * `start`, conversation c1 belongs to ann on the computer desk, and bob is a collaborator. The
 * restart tests instead start two services one after the other on one folder, so that only stored
 * data can pass between them. A test that reports on a turn usually waits for `turn.stored` before
 * its next step, because the report travels separately from the HTTP requests.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import WebSocket from 'ws';
import { RUNTIME_LINK_PATH } from '../../runtime-link';
import { connectSimulatedAgentRuntime } from '../test-clients';
import { startTestService } from '../test-service';
import type { ActorProjection } from './records';
import {
  command,
  connectRuntime,
  connectTestRealtimeClient,
  createTemporaryFolder,
  fetchConversationCommandsAndState,
  postCommand,
  type ServiceFixture,
  startTestActorService,
} from './service-fixture';

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  // Runs the clean-ups in reverse order, one at a time: `start` registers the folder before the
  // service, so the service is closed before its folder is deleted. `splice(0)` also empties the
  // list, so that the next test does not repeat them.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/**
 * Gives the calling test a service with its own temporary folder, so that tests share no stored
 * data. The options go unchanged to `startTestActorService`; the clean-up is registered here, and
 * callers must not do it again.
 */
async function start(
  options?: Parameters<typeof startTestActorService>[1],
): Promise<ServiceFixture> {
  const folder = createTemporaryFolder();
  cleanUps.push(folder.remove);
  const service = await startTestActorService(folder.path, options);
  cleanUps.push(service.close);
  // The host entry must name the same user and computer as `connectRuntime(service, 'ann',
  // 'desk')`, or turns would not reach that runtime. Eve appears neither here nor among the
  // collaborators, which the last test relies on.
  service.hosts.set('c1', { userId: 'ann', originRuntimeId: 'desk' });
  service.collaborators.set('c1', ['bob']);
  return service;
}

describe('conversation actors', () => {
  it('run a prompt on the host’s computer and send its progress to all participants', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    const client = connectTestRealtimeClient(service, 'bob');
    cleanUps.push(() => client.disconnect());
    const frames: ActorProjection[] = [];
    const channel = client.newSubscription('chat:conversation:c1');
    channel.on('publication', ({ data }) => frames.push(data.projection));
    channel.subscribe();
    // The subscription has to be ready before the prompt is posted. Otherwise the first
    // publication could be missed, and the chain of revisions checked below would not begin at 0.
    await channel.ready();

    const receipt = await postCommand(service, 'bob', 'c1', command('a', { metadata: { x: 1 } }));
    expect(receipt).toMatchObject({ duplicate: false, stored: { state: 'processing' } });
    const order = await runtime.next('turn.start');
    expect(order.command).toMatchObject({ command_id: 'a', author_id: 'bob', metadata: { x: 1 } });
    // The revision in a report counts the reports of one turn, here 1 and 2. It is separate from
    // the revision of the conversation, which reaches 3 below because storing the prompt changes
    // the conversation too.
    runtime.report('c1', 'a', 1, 'streaming');
    runtime.report('c1', 'a', 2, 'completed', 'done');
    expect(await runtime.next('turn.stored')).toMatchObject({ revision: 1 });
    expect(await runtime.next('turn.stored')).toMatchObject({ revision: 2 });

    await vi.waitFor(() => expect(frames.at(-1)?.control).toMatchObject({ revision: 3 }));
    // Each frame must build on the one before it. If the frames carry the revisions 1, 2 and 3,
    // their previous revisions must be 0, 1 and 2; any other list means that a client would have
    // missed a change.
    const followed = frames.map((frame) => frame.prev_revision);
    expect(followed).toEqual([0, ...frames.slice(0, -1).map((frame) => frame.control.revision)]);
    expect(frames.at(-1)?.commands[0]).toMatchObject({
      state: 'processed',
      snapshot: { status: 'completed', units: [{ type: 'markdown', data: { text: 'done' } }] },
    });

    // The second prompt shows what a later turn receives: the finished turn with its author,
    // prompt and answer, but not the new prompt itself.
    await postCommand(service, 'ann', 'c1', command('b'));
    expect((await runtime.next('turn.start')).history).toEqual([
      { command_id: 'a', author_ids: ['bob'], prompt: 'text of a', answer: 'done' },
    ]);
  });

  it('store a command only once, even if it is sent several times', async () => {
    const service = await start();
    // The posts are sent without waiting for each other, so they compete. Exactly one may count as
    // new, and all five receipts must carry the same message ID, so that a client can retry
    // without knowing which attempt succeeded.
    const posts = Array.from({ length: 5 }, () => postCommand(service, 'ann', 'c1', command('a')));
    const receipts = await Promise.all(posts);
    expect(receipts.filter((receipt) => !receipt.duplicate)).toHaveLength(1);
    expect(new Set(receipts.map((receipt) => receipt.stored.user_message_id)).size).toBe(1);
    // Reusing an ID with different content is a conflict, not a repetition. Treating it as a
    // duplicate would silently drop the new text.
    const other = command('a', { content: 'another text' });
    await expect(postCommand(service, 'ann', 'c1', other)).rejects.toThrow('409');
  });

  it('neither lose nor repeat a prompt if the service is killed during a turn', async () => {
    const folder = createTemporaryFolder();
    cleanUps.push(folder.remove);
    const host = { userId: 'ann', originRuntimeId: 'desk' };
    // Does not use `start`, because both services need the same folder. The hosts are set again on
    // the second service, since this map belongs to the fixture and does not survive the restart.
    const first = await startTestActorService(folder.path);
    first.hosts.set('c1', host);
    const runtime = await connectRuntime(first, 'ann', 'desk');
    await postCommand(first, 'ann', 'c1', command('a'));
    await postCommand(first, 'ann', 'c1', command('b'));
    await runtime.next('turn.start');
    runtime.report('c1', 'a', 1, 'streaming', 'half');
    await runtime.next('turn.stored');
    // The service is killed after the report was confirmed with `turn.stored`, so the partial
    // answer and the waiting prompt b must both be recovered from disk.
    await first.kill();

    const second = await startTestActorService(folder.path);
    cleanUps.push(second.close);
    second.hosts.set('c1', { ...host, permissionMode: 'ask_first' });
    expect((await fetchConversationCommandsAndState(second, 'ann', 'c1')).control).toMatchObject({
      active_command_id: 'a',
      pending_command_ids: ['b'],
    });
    // A client that got no reply before the crash may send b again. The restarted service must
    // recognize it from its stored commands.
    expect((await postCommand(second, 'ann', 'c1', command('b'))).duplicate).toBe(true);
    // The list tells the service which turns this runtime is still running. Because a is in it,
    // the service lets the turn continue instead of starting it again.
    const again = await connectRuntime(second, 'ann', 'desk', [
      { conversation_id: 'c1', command_id: 'a' },
    ]);
    // After a restart, the service sends the permission mode again, because it may have changed in the meantime.
    expect(await again.next('conversation.permissions')).toMatchObject({
      permission_mode: 'ask_first',
    });
    // Continues the numbering from before the restart: revision 1 was already stored, so the final
    // report is revision 2.
    again.report('c1', 'a', 2, 'completed', 'whole');
    expect((await again.next('turn.start')).command.command_id).toBe('b');
    // `next` takes the messages it returns out of `received`. After b has been taken, an empty
    // list proves that a was not started a second time.
    expect(again.received.filter((message) => message.type === 'turn.start')).toEqual([]);
  });

  it('end a turn if the host’s computer does not reconnect in time', async () => {
    // The limits are 30 ms so that the turn ends well within the second for which `vi.waitFor`
    // keeps trying by default.
    const service = await start({ timing: { hostAwayMs: 30, stopMs: 30 } });
    const runtime = await connectRuntime(service, 'ann', 'desk');
    await postCommand(service, 'ann', 'c1', command('a'));
    runtime.report('c1', 'a', 1, 'streaming', 'half');
    await runtime.next('turn.stored');
    runtime.close();
    await vi.waitFor(async () => {
      const { commands } = await fetchConversationCommandsAndState(service, 'ann', 'c1');
      expect(commands[0]?.state).toBe('failed');
    });
  });

  it('return older turns page by page without gaps, and waiting prompts only on the newest page', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    for (let index = 1; index <= 7; index += 1) {
      await postCommand(service, 'ann', 'c1', command(`a${index}`));
      runtime.report('c1', `a${index}`, 1, 'completed', `answer ${index}`);
      // Waiting here ensures that each turn has ended before the next prompt is posted, so a1 to
      // a7 are all finished and in a fixed order.
      await runtime.next('turn.stored');
    }
    await postCommand(service, 'ann', 'c1', command('running'));
    await postCommand(service, 'ann', 'c1', command('waiting'));
    const ids = (page: ActorProjection) => page.commands.map((entry) => entry.command.command_id);
    // The limit of 3 covers a6, a7 and the running turn. The waiting prompt comes on top of the
    // limit, which is why four entries are returned.
    const latest = await fetchConversationCommandsAndState(service, 'ann', 'c1', '?limit=3');
    expect(ids(latest)).toEqual(['a6', 'a7', 'running', 'waiting']);
    expect(latest.has_more).toBe(true);
    const oldest = latest.commands[0];
    // The cursor consists of both sequence numbers of the oldest entry already seen, and that
    // entry is excluded. Starting from a6, the next page holds a1 to a5, which is fewer than 10,
    // so nothing older remains.
    const query = `?before_transcript_sequence=${oldest?.execution_sequence}&before_actor_sequence=${oldest?.actor_sequence}&limit=10`;
    const older = await fetchConversationCommandsAndState(service, 'ann', 'c1', query);
    expect(ids(older)).toEqual(['a1', 'a2', 'a3', 'a4', 'a5']);
    expect(older.has_more).toBe(false);

    // An unknown ID is left out of the result and does not make the request fail.
    const scoped = await fetchConversationCommandsAndState(
      service,
      'ann',
      'c1',
      '?command_ids=a2&command_ids=none',
    );
    expect(ids(scoped)).toEqual(['a2']);
    // The conversation has moved far beyond revision 1 by now, so a reader that insists on this
    // revision gets a conflict instead of newer data.
    await expect(
      fetchConversationCommandsAndState(service, 'ann', 'c1', '?expected_revision=1'),
    ).rejects.toThrow('409');

    // Index 2 is a3, and the window counts messages, two per turn. Two messages before the answer
    // of a3 reach back to the answer of a2, and four after it reach to the answer of a5. This
    // gives the turns a2 to a5, with more on both sides.
    const message = older.commands[2]?.assistant_message_id;
    const path = `/chat/conversations/c1/messages/${message}/around?before=2&after=4`;
    const window = await (await service.request('ann', 'GET', path)).json();
    expect(window).toMatchObject({ has_more_before: true, has_more_after: true });
    expect(ids((window as { projection: ActorProjection }).projection)).toEqual([
      'a2',
      'a3',
      'a4',
      'a5',
    ]);
  });

  it('keep a message sent during a turn on the same history page as that turn', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    await postCommand(service, 'ann', 'c1', command('earlier'));
    runtime.report('c1', 'earlier', 1, 'completed', 'first');
    await runtime.next('turn.stored');
    await postCommand(service, 'ann', 'c1', command('a'));
    // An interrupt names the turn that it expects to be running. It reaches the runtime as
    // `turn.steer`, not as a turn of its own.
    const interrupt = command('i', { kind: 'interrupt', expected_active_command_id: 'a' });
    await postCommand(service, 'ann', 'c1', interrupt);
    const { command_id } = (await runtime.next('turn.steer')).command;
    const steered = { conversation_id: 'c1', command_id: 'a', steering_command_id: command_id };
    // The runtime confirms that the running turn has taken in the message. This ties i to a, which
    // the page and the history below depend on.
    runtime.send({ type: 'turn.steered', ...steered });
    runtime.report('c1', 'a', 1, 'completed', 'second');
    await runtime.next('turn.stored');
    // The limit counts turns, not commands: one turn yields both a and the message i that steered
    // it. The turn before them accounts for `has_more`.
    const { commands, has_more } = await fetchConversationCommandsAndState(
      service,
      'ann',
      'c1',
      '?limit=1',
    );
    expect(commands.map((entry) => [entry.command.command_id, entry.state])).toEqual([
      ['a', 'processed'],
      ['i', 'processed'],
    ]);
    expect(has_more).toBe(true);
    await postCommand(service, 'ann', 'c1', command('b'));
    let turn = await runtime.next('turn.start');
    // Skips the `turn.start` messages of the two earlier turns, which this test has not taken from
    // the queue.
    while (turn.command.command_id !== 'b') turn = await runtime.next('turn.start');
    // The steered turn is a single history entry. Its prompts are joined by a blank line, and
    // `author_ids` has one entry per message, so ann appears twice.
    expect(turn.history).toEqual([
      { command_id: 'earlier', author_ids: ['ann'], prompt: 'text of earlier', answer: 'first' },
      {
        command_id: 'a',
        author_ids: ['ann', 'ann'],
        prompt: 'text of a\n\ntext of i',
        answer: 'second',
      },
    ]);
  });

  it('record a prompt as canceled by its author if both the author and another user have canceled the prompt', async () => {
    const service = await start();
    // No runtime is connected in this test, so the prompt keeps waiting and can be canceled before
    // it ever runs.
    await postCommand(service, 'bob', 'c1', command('his'));
    const remove = async (by: string) => {
      const content = { kind: 'cancel', content: '', target_command_id: 'his' } as const;
      await postCommand(service, by, 'c1', command(`removed by ${by}`, content));
      const { commands } = await fetchConversationCommandsAndState(service, 'bob', 'c1');
      return commands[0];
    };
    for (const by of ['ann', 'bob']) {
      expect(await remove(by)).toMatchObject({ state: 'canceled', canceled_by: by });
    }
    // The author's cancellation has replaced the one by ann and must stay. This call reuses the
    // command ID `removed by ann`, so it also covers a cancellation that arrives again late.
    expect(await remove('ann')).toMatchObject({ canceled_by: 'bob' });
  });

  it('refuse a prompt that was canceled before it arrived, even after a restart', async () => {
    const folder = createTemporaryFolder();
    cleanUps.push(folder.remove);
    const host = { userId: 'ann', originRuntimeId: 'desk' };
    const first = await startTestActorService(folder.path);
    first.hosts.set('c1', host);
    const cancel = command('stop', { kind: 'cancel', content: '', target_command_id: 'late' });
    // The target does not exist yet, so the service has to remember the cancellation itself.
    // Without that record on disk, the second service would accept the late prompt.
    await postCommand(first, 'ann', 'c1', cancel);
    await first.kill();

    const second = await startTestActorService(folder.path);
    cleanUps.push(second.close);
    second.hosts.set('c1', host);
    const late = postCommand(second, 'ann', 'c1', command('late'));
    await expect(late).rejects.toThrow('runtime_admission_cancelled');
    await postCommand(second, 'ann', 'c1', command('next'));
    const { commands } = await fetchConversationCommandsAndState(second, 'ann', 'c1');
    // Neither the refused prompt nor the cancel command shows up as an entry of the conversation.
    expect(commands.map((entry) => entry.command.command_id)).toEqual(['next']);
  });

  it('if the host retries a turn, use the rights of the collaborator who sent the last message during the turn', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    // Retries a turn as the given user and returns the author, content and metadata with which the
    // runtime is told to run it. The loop skips `turn.start` messages of earlier turns. The origin
    // `forged` comes from a client and must be missing from the result.
    const repeated = async (user: string, turnId: string) => {
      const id = `${user} repeats ${turnId}`;
      const metadata = { retry_of_command_id: turnId, actor_origin: 'forged' };
      await postCommand(service, user, 'c1', command(id, { content: 'Again', metadata }));
      runtime.report('c1', id, 1, 'failed');
      for (;;) {
        const { command: begun } = await runtime.next('turn.start');
        if (begun.command_id === id) return [begun.author_id, begun.content, begun.metadata];
      }
    };
    const run = async (id: string) => {
      runtime.report('c1', id, 1, 'failed');
      await runtime.next('turn.stored');
    };
    await postCommand(service, 'ann', 'c1', command('own'));
    await run('own');
    await postCommand(service, 'ann', 'c1', command('steered'));
    const interrupt = { kind: 'interrupt', expected_active_command_id: 'steered' } as const;
    await postCommand(service, 'bob', 'c1', command('steering', interrupt));
    const taken = { command_id: 'steered', steering_command_id: 'steering' };
    runtime.send({ type: 'turn.steered', conversation_id: 'c1', ...taken });
    await run('steered');
    const metadata = { actor_origin: 'delegation_completion', request_turn_id: 'answer' };
    // Commands that the service creates go through `accept`, and their `actor_origin` is kept,
    // unlike one sent by a client.
    await service.actors.accept({
      command_id: 'result',
      conversation_id: 'c1',
      kind: 'send',
      author_id: 'ann',
      content: 'All green',
      created_at: '',
      metadata,
    });
    await run('result');

    const again = (turnId: string) => ({ retry_of_command_id: turnId });
    expect(await repeated('ann', 'own')).toEqual(['ann', 'Again', again('own')]);
    // Bob was the last to steer this turn, so ann's retry runs as bob. The next check retries that
    // retry, and bob must still be the author.
    expect(await repeated('ann', 'steered')).toEqual(['bob', 'Again', again('steered')]);
    expect(await repeated('ann', 'ann repeats steered')).toMatchObject(['bob', 'Again', {}]);
    // A retry of the service's own command repeats the original content and metadata, so the text
    // `Again` is ignored.
    expect(await repeated('ann', 'result')).toEqual([
      'ann',
      'All green',
      { ...metadata, ...again('result') },
    ]);
    // The rule works in one direction only: a collaborator who retries the host's turn keeps his
    // own rights and does not gain the host's.
    expect(await repeated('bob', 'own')).toEqual(['bob', 'Again', again('own')]);
  });

  it('run a prompt suggested to a collaborator with the collaborator’s rights, even if the host clicks it', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    // Runs one prompt to its end and returns the author under whom the runtime was told to run it.
    // If `data` is given, the finished turn contains it as a unit, which later prompts can then
    // refer to. The content defaults to the ID.
    const run = async (user: string, id: string, data?: Record<string, unknown>, content = id) => {
      await postCommand(service, user, 'c1', command(id, { content }));
      const { command: begun } = await runtime.next('turn.start');
      const units = data ? [{ type: 'any', data }] : [];
      const report = { conversation_id: 'c1', command_id: id, revision: 1, units, metadata: {} };
      runtime.send({
        type: 'turn.report',
        report: { ...report, status: 'completed', error: null },
      });
      await runtime.next('turn.stored');
      return begun.author_id;
    };
    const asking = { tool_name: 'request_env_values' };
    // The second prompt contains a leading space, an invisible character and half of a surrogate
    // pair. The click below sends `Run it` followed by U+FFFD, so the two match only if such
    // differences are evened out before the comparison.
    const suggesting = {
      actions: [
        { label: 'Test it', prompt: 'Say "yes"' },
        { label: 'Run it', prompt: ' Run\u2065 it \ud83d' },
      ],
    };
    await run('ann', 'one', { ...asking, ...suggesting });
    expect(await run('ann', 'env-resumption:1')).toBe('ann');
    expect(await run('ann', 'two', undefined, 'Say "yes"')).toBe('ann');

    await run('bob', 'three', { ...asking, ...suggesting });
    // The same text was suggested in ann's turn before, and ran as ann then. Now that bob's turn
    // has suggested it as well, it runs as bob.
    expect(await run('ann', 'four', undefined, 'Say "yes"')).toBe('bob');
    expect(await run('ann', 'again', undefined, 'Run it \ufffd')).toBe('bob');
    // The ID refers to the turn `again`, which ran as bob. That decides the author here, since the
    // text matches no suggestion.
    expect(await run('ann', 'next-step:again:1', undefined, 'Anything')).toBe('bob');
    // Ordinary text from the host that nobody suggested still runs as the host, even right after
    // turns that ran as bob.
    expect(await run('ann', 'five')).toBe('ann');
    expect(await run('ann', 'env-resumption:2')).toBe('bob');

    // Once bob has left, the turn must not fall back to ann's rights. It keeps bob as the author,
    // and `author_has_left` tells the runtime about it.
    service.collaborators.clear();
    await postCommand(service, 'ann', 'c1', command('env-resumption:3'));
    const begun = await runtime.next('turn.start');
    expect(begun).toMatchObject({ command: { author_id: 'bob' }, author_has_left: true });
  });

  it('accept prompts from another computer only after the chat has been moved to it', async () => {
    const service = await start();
    const post = () =>
      fetch(`${service.address}/agents/conversation-actors/c1/commands`, {
        method: 'POST',
        headers: { Authorization: 'Bearer token-ann', 'X-Vostrel-Origin-Runtime-Id': 'laptop' },
        body: JSON.stringify(command('a')),
      });
    const refused = await post();
    expect(refused.status).toBe(409);
    expect(await refused.json()).toMatchObject({
      detail: { code: 'conversation_actor_host_mismatch' },
    });
    const laptop = await connectRuntime(service, 'ann', 'laptop');
    const recover = (user: string) =>
      service.request(user, 'POST', '/agents/conversation-actors/c1/recover-host', {
        checkout_binding_id: 'laptop',
      });
    // Bob takes part in the chat, so he gets 403 and not the 404 that outsiders get, but only the
    // host may move it.
    expect((await recover('bob')).status).toBe(403);
    expect((await recover('ann')).status).toBe(200);
    expect((await post()).status).toBe(200);
    expect((await laptop.next('turn.start')).command.command_id).toBe('a');
  });

  it('stop the turn on the former host when the chat moves, and run the next prompt on the new one', async () => {
    const service = await start();
    const desk = await connectRuntime(service, 'ann', 'desk');
    const laptop = await connectRuntime(service, 'bob', 'laptop');
    await postCommand(service, 'ann', 'c1', command('a'));
    desk.report('c1', 'a', 1, 'streaming', 'half');
    await desk.next('turn.stored');
    await postCommand(service, 'ann', 'c1', command('b'));
    service.hosts.set('c1', { userId: 'bob', originRuntimeId: 'laptop' });
    // Changing the map alone moves nothing. `followHosts` compares the active conversations with
    // their current hosts, stops a on the desk and lets b start on the laptop. The interrupted
    // turn ends as failed and is not continued there.
    service.actors.followHosts();
    expect(await desk.next('turn.stop')).toMatchObject({ command_id: 'a', reason: 'interrupted' });
    expect((await laptop.next('turn.start')).command.command_id).toBe('b');
    const { commands } = await fetchConversationCommandsAndState(service, 'bob', 'c1');
    expect(commands.map(({ state }) => state)).toEqual(['failed', 'processing']);
  });

  it('store the result of a turn after the runtime has reconnected if the disk was full at first', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    await postCommand(service, 'ann', 'c1', command('a'));
    await runtime.next('turn.start');
    vi.spyOn(console, 'error').mockImplementation(() => {});
    cleanUps.push(() => vi.restoreAllMocks());
    // `query_only` makes SQLite reject every write on this connection while reads still work, much
    // like a full disk.
    service.database.pragma('query_only = ON');
    runtime.report('c1', 'a', 1, 'completed', 'done');
    // A report that cannot be stored costs the runtime its connection. It gets no `turn.stored`,
    // so it knows that it has to send the report again.
    await vi.waitFor(() => expect(service.actors.runtimeOf('c1')).toBeNull());
    await expect(postCommand(service, 'ann', 'c1', command('b'))).rejects.toThrow('500');
    // Uses a plain socket, because the test needs the close code of a refused registration. Code
    // 1011 stands for an internal error of the server.
    const refused = new WebSocket(service.address.replace('http', 'ws') + RUNTIME_LINK_PATH, {
      headers: { Authorization: 'Bearer token-ann' },
    });
    const register = { type: 'register', origin_runtime_id: 'desk', running: [] };
    refused.on('open', () => refused.send(JSON.stringify(register)));
    expect(await new Promise((resolve) => refused.on('close', resolve))).toBe(1011);

    service.database.pragma('query_only = OFF');
    const open = [{ conversation_id: 'c1', command_id: 'a' }];
    const again = await connectRuntime(service, 'ann', 'desk', open);
    // Revision 1 is sent again unchanged. It must be accepted, because the first attempt was never
    // stored.
    again.report('c1', 'a', 1, 'completed', 'done');
    await again.next('turn.stored');
    expect((await fetchConversationCommandsAndState(service, 'ann', 'c1')).commands[0]?.state).toBe(
      'processed',
    );
  });

  it('refuse a command whose data is nested too deeply', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    // Builds an array nested to the given depth, for example `[[1]]` for 2. The two depths used
    // below, 4000 and 400, lie on either side of the limit.
    const nested = (depth: number) => JSON.parse(`${'['.repeat(depth)}1${']'.repeat(depth)}`);
    const deep = command('a', { metadata: { pills: nested(4_000) } });
    await expect(postCommand(service, 'ann', 'c1', deep)).rejects.toThrow('422');
    await postCommand(service, 'ann', 'c1', command('b', { metadata: { pills: nested(400) } }));
    expect((await runtime.next('turn.start')).command.command_id).toBe('b');
  });

  // Needs the whole service instead of the actor fixture, because the title belongs to the chat's
  // own records. The failure must be logged, but must not keep the stored prompt from reaching the
  // runtime.
  it('run a prompt even if the title of the chat cannot be updated', async () => {
    const whole = await startTestService();
    cleanUps.push(whole.close);
    const host = await whole.signIn('host');
    const runtime = await connectSimulatedAgentRuntime(whole.address, host.token, 'desk');
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
    cleanUps.push(() => vi.restoreAllMocks());
    // Makes the update of the chat's title fail. The service updates the title after it has stored the prompt.
    await whole.refuseWrite('UPDATE ON conversations', () =>
      host.json('POST', `/agents/conversation-actors/${id}/commands`, command('a')),
    );
    expect(errors).toHaveBeenCalled();
    expect((await runtime.next('turn.start')).command.command_id).toBe('a');
  });

  it('give no prompts to a runtime whose user has signed out, and end its turn immediately', async () => {
    const service = await start();
    const runtime = await connectRuntime(service, 'ann', 'desk');
    await postCommand(service, 'bob', 'c1', command('a'));
    runtime.report('c1', 'a', 1, 'streaming', 'half');
    await runtime.next('turn.stored');
    service.actors.disconnectSession('session-token-ann');
    await vi.waitFor(() => expect(service.actors.runtimeOf('c1')).toBeNull());
    // The prompt is still accepted, but stays pending because no runtime serves the conversation
    // any more.
    expect((await postCommand(service, 'bob', 'c1', command('b'))).stored.state).toBe('pending');
    const { commands } = await fetchConversationCommandsAndState(service, 'bob', 'c1');
    expect(commands[0]).toMatchObject({ state: 'failed' });
    expect(JSON.stringify(commands[0])).toContain('actor_user_left');
  });

  it('hide a conversation from users who do not take part in it', async () => {
    const service = await start();
    const actor = '/agents/conversation-actors/c1';
    const chat = '/chat/conversations/c1';
    const requests: [string, string, unknown?][] = [
      ['POST', `${actor}/commands`, command('a')],
      ['GET', `${actor}/projection`],
      ['GET', `${actor}/revision`],
      ['GET', `${actor}/status`],
      ['POST', `${actor}/recover-host`, { checkout_binding_id: 'x' }],
      ['GET', '/agents/conversations/c1/delegations'],
      ['GET', '/agents/chat/c1/context-usage'],
      ['GET', `${chat}/messages`],
      ['GET', `${chat}/messages/m1/around`],
    ];
    for (const [method, path, body] of requests) {
      const refused = await service.request('eve', method, path, body);
      // Compares the path together with the status, so that a failure shows which request was
      // answered wrongly.
      expect([path, refused.status]).toEqual([path, 404]);
    }
    // A request for several conversations does not fail as a whole; the hidden conversation is
    // simply absent from the answer.
    const statuses = await service.request('eve', 'POST', '/agents/conversation-actors/statuses', {
      conversation_ids: ['c1'],
    });
    expect(await statuses.json()).toEqual({ statuses: {} });
  });
});

/*
 * Tests realtime channels from end to end, with real websockets against a running service. Most
 * tests use a service fixture in which conversation hosts and collaborators are set directly,
 * while the last one starts a complete service to sign in and out. Helpers open clients, record
 * what they receive and break their connections. Whatever a test opens is added to a shared list
 * and closed after it.
 */
import type { Centrifuge, SubscribedContext } from 'centrifuge';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import WebSocket from 'ws';
import {
  connectTestRealtimeClient,
  createTemporaryFolder,
  type ServiceFixture,
  startTestActorService,
} from '../conversation-actor/service-fixture';
import { connectRealtimeClient } from '../test-clients';
import { startTestService } from '../test-service';

let service: ServiceFixture;
const cleanUps: (() => unknown)[] = [];

beforeEach(async () => {
  const folder = createTemporaryFolder();
  cleanUps.push(folder.remove);
  service = await startTestActorService(folder.path);
  cleanUps.push(() => service.close());
  // Ann hosts the conversation and Bob collaborates on it. Eve, who appears in a later test, has
  // no access.
  service.hosts.set('c1', { userId: 'ann', originRuntimeId: null });
  service.collaborators.set('c1', ['bob']);
});

afterEach(async () => {
  // Runs in reverse order, so that clients disconnect before the service closes and the folder is
  // removed last. `splice(0)` also empties the list for the next test.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

function connect(user: string): Centrifuge {
  const client = connectTestRealtimeClient(service, user);
  cleanUps.push(() => client.disconnect());
  return client;
}

/**
 * Subscribes and waits until the server has confirmed it. `seen` collects the `n` of each message,
 * and `confirmations` gets one entry for each successful subscription, including those after a
 * reconnect.
 */
async function watch(client: Centrifuge, channel: string) {
  const seen: unknown[] = [];
  const confirmations: SubscribedContext[] = [];
  const subscription = client.newSubscription(channel);
  subscription.on('publication', ({ data }) => seen.push(data.n));
  subscription.on('subscribed', (context) => confirmations.push(context));
  subscription.subscribe();
  await subscription.ready();
  return { subscription, seen, confirmations };
}

/** Closes the client's websocket abruptly, like a lost network connection. */
async function breakConnection(client: Centrifuge): Promise<void> {
  // Reaches into the client's internals, because its public `disconnect` would end the connection
  // on purpose and not lead to a reconnect.
  const { _transport } = client as unknown as { _transport: { _transport: WebSocket } };
  // Listens before terminating, so that the event can't be missed.
  const lost = new Promise((resolve) => client.once('connecting', resolve));
  _transport._transport.terminate();
  await lost;
}

describe('realtime channels', () => {
  it('deliver messages that were missed during an interruption, once and in order', async () => {
    const client = connect('ann');
    const { seen, confirmations } = await watch(client, 'chat:user:ann');
    service.realtime.publish('chat:user:ann', { n: 1 });
    // The client must have received the first message before the break, so that it recovers from
    // offset 1.
    await vi.waitFor(() => expect(seen).toEqual([1]));
    await breakConnection(client);
    service.realtime.publish('chat:user:ann', { n: 2 });
    // Nothing is awaited between these two calls, so both messages are published before the client
    // can subscribe again.
    service.realtime.publish('chat:user:ann', { n: 3 });
    await vi.waitFor(() => expect(seen).toEqual([1, 2, 3]));
    // Entry 0 is the first subscription, and entry 1 is the one after the reconnect.
    expect(confirmations[1]).toMatchObject({ wasRecovering: true, recovered: true });
    // A further message shows that live delivery continues from the right offset after the
    // recovery.
    service.realtime.publish('chat:user:ann', { n: 4 });
    await vi.waitFor(() => expect(seen).toEqual([1, 2, 3, 4]));
  });

  it('tell a reconnecting client if some of the missed messages are no longer stored', async () => {
    const client = connect('ann');
    const { confirmations } = await watch(client, 'chat:user:ann');
    await breakConnection(client);
    // The log holds at most 500 messages, so offsets 101 to 600 remain. The client is at offset 0
    // and missed 600, which is more than the log can return.
    for (let n = 0; n < 600; n += 1) service.realtime.publish('chat:user:ann', { n });
    await vi.waitFor(() => expect(confirmations).toHaveLength(2));
    expect(confirmations[1]).toMatchObject({ wasRecovering: true, recovered: false });
  });

  it('can be read only by participants, and only as long as they take part', async () => {
    const eve = connect('eve');
    for (const channel of ['chat:conversation:c1', 'chat:user:ann']) {
      const refused = eve.newSubscription(channel);
      const ended = new Promise((resolve) => refused.on('unsubscribed', resolve));
      refused.subscribe();
      expect(await ended).toMatchObject({ code: 103 });
    }

    const { subscription } = await watch(connect('bob'), 'chat:conversation:c1');
    const ended = new Promise((resolve) => subscription.on('unsubscribed', resolve));
    // Changing the collaborators doesn't end a running subscription. That takes the call to
    // `recheckAccess`.
    service.collaborators.set('c1', []);
    service.realtime.recheckAccess('bob');
    expect(await ended).toMatchObject({ code: 2000 });
  });

  it('return a channel’s history together with the position of the latest message', async () => {
    const { subscription } = await watch(connect('ann'), 'chat:conversation:c1');
    for (const n of [1, 2, 3]) service.realtime.publish('chat:conversation:c1', { n });
    // The stored messages 1, 2, 3 are reversed before the limit applies, which leaves 3 and 2. The
    // offset still refers to the latest message in the log.
    const history = await subscription.history({ limit: 2, reverse: true });
    expect(history).toMatchObject({ offset: 3, epoch: expect.any(String) });
    expect(history.publications.map((publication) => publication.data.n)).toEqual([3, 2]);
  });

  it('require a valid token, which the same user must renew before it expires', async () => {
    // Uses a plain websocket, because the client library would handle tokens and errors itself.
    const socket = new WebSocket(`${service.address.replace('http', 'ws')}/connection/websocket`);
    cleanUps.push(() => socket.close());
    await new Promise((resolve) => socket.on('open', resolve));
    // Takes the next message as the reply, so requests must be sent one at a time. This is also
    // why every request can have the same ID.
    const ask = async (command: object): Promise<unknown> => {
      const reply = new Promise((resolve) => socket.once('message', (data) => resolve(data)));
      socket.send(JSON.stringify({ id: 1, ...command }));
      return JSON.parse(String(await reply));
    };
    const tokenOf = async (user: string) => {
      const response = await service.request(user, 'POST', '/auth/centrifugo-token');
      return ((await response.json()) as { token: string }).token;
    };
    expect(await ask({ subscribe: { channel: 'x' } })).toMatchObject({ error: { code: 101 } });
    // A failed attempt leaves the socket open and without a user, so the valid token below can
    // still be used on it.
    expect(await ask({ connect: { token: 'made-up' } })).toMatchObject({ error: { code: 109 } });
    const connected = { connect: { expires: true, ttl: expect.any(Number), pong: true } };
    expect(await ask({ connect: { token: await tokenOf('ann') } })).toMatchObject(connected);
    const renewed = { refresh: { expires: true, ttl: expect.any(Number) } };
    expect(await ask({ refresh: { token: await tokenOf('ann') } })).toMatchObject(renewed);
    // Bob's token is valid in itself, but a connection can't change to another user.
    const foreign = await ask({ refresh: { token: await tokenOf('bob') } });
    expect(foreign).toMatchObject({ error: { code: 101 } });
  });

  it('disconnect a session that was signed out, and refuse its token even after a restart', async () => {
    const whole = await startTestService();
    cleanUps.push(() => whole.close());
    const host = await whole.signIn('host');
    const token = await host.json('POST', '/auth/centrifugo-token');
    // Answers with the same token each time, so that the client presents the old one again after
    // the sign-out.
    const client = connectRealtimeClient(whole.address, async () => Response.json(token));
    await client.ready();
    // Must be called before the step that causes the disconnection, because it starts listening at
    // that moment.
    const ended = () => new Promise((resolve) => client.once('disconnected', resolve));
    const signedOut = ended();
    await host.signOut();
    expect(await signedOut).toMatchObject({ code: 3503 });
    await whole.restart();
    const refused = ended();
    // The client doesn't reconnect by itself after code 3503, so the test has to do it.
    client.connect();
    // Code 101 and not 109 shows that the token could still be verified after the restart, and was
    // refused because its session is signed out.
    expect(await refused).toMatchObject({ code: 101 });
  });
});

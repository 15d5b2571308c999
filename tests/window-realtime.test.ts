import type { WebSocketRoute } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WAIT } from './eventually';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

let window: WindowPage;
let conversationId: string;
let sockets: WebSocketRoute[];

/** Returns the events of the chat's connection since the last call. */
const heard = () =>
  window.page.evaluate<[string, Record<string, unknown>?][]>('heard.splice(0, heard.length)');

async function expectToHear(...expected: unknown[]): Promise<void> {
  const events: unknown[] = [];
  await vi.waitFor(async () => {
    events.push(...(await heard()));
    expect(events).toEqual(expect.arrayContaining(expected));
  }, WAIT);
}

const follow = () => window.page.evaluate(`transport.connect(${JSON.stringify(conversationId)})`);
const rename = (title: string) =>
  window.call('PATCH', `/chat/conversations/${conversationId}`, { title });
const renamed = (title: string) => [
  'conversationUpdated',
  expect.objectContaining({ conversationId, title }),
];
const signal = (reason: string) => ['actorProjectionSignal', { conversationId, reason }];

const invite = () =>
  window.call('POST', `/chat/conversations/${conversationId}/invite-allowlist`, {
    emails: ['collaborator@vostrel.localhost'],
  });

async function userIdOf(role: string): Promise<string> {
  const people = await window.call<{ user_id: string; role: string }[]>(
    'GET',
    `/chat/conversations/${conversationId}/participants`,
  );
  return people.find((person) => person.role === role)?.user_id ?? '';
}

beforeEach(async () => {
  window = await prepareWindowPage('collaborator');
  const { page, call } = window;
  ({ id: conversationId } = await call<{ id: string }>('POST', '/chat/conversations', {}));
  await invite();
  sockets = [];
  await page.routeWebSocket(/connection\/websocket/, (route) => {
    sockets.push(route);
    route.connectToServer();
  });
  await window.open();
  await loadClients(page);
  await page.evaluate(`
    globalThis.heard = [];
    globalThis.transport = clients.conversationTransportPool.get(${JSON.stringify(conversationId)});
    for (const event of ['connect', 'disconnect', 'reconnecting', 'reconnectFailed',
      'actorProjectionSignal', 'actorProjection', 'conversationUpdated']) {
      transport.on(event, (detail) => heard.push([event, detail]));
    }
    clients.userRealtimeChannel.on('reconcileRequired', () => heard.push(['reconcileRequired']));
    clients.userRealtimeChannel.connect(${JSON.stringify(await userIdOf('collaborator'))});
  `);
  await follow();
  await expectToHear(['connect', undefined]);
});

afterEach(() => window.close());

describe('the realtime connection of a chat', () => {
  it('delivers events that were missed while the network was unavailable', async () => {
    const context = window.page.context();
    await context.setOffline(true);
    await expectToHear(['reconnecting', { attempt: 1 }]);
    await rename('Renamed meanwhile');
    await context.setOffline(false);
    await expectToHear(
      ['connect', undefined],
      renamed('Renamed meanwhile'),
      signal('stream_recovered'),
    );
  });

  it('requests a complete update if the cloud service no longer has the missed events', async () => {
    await window.restartService();
    await expectToHear(['connect', undefined], signal('stream_recovered'), ['reconcileRequired']);
  });

  it('is restored when the user gets access to the chat again', async () => {
    await window.call(
      'DELETE',
      `/chat/conversations/${conversationId}/collaborators/${await userIdOf('collaborator')}`,
    );
    await expectToHear(['disconnect', undefined]);
    await invite();
    await follow();
    await expectToHear(['connect', undefined], signal('subscription_replaced'));
    await rename('Renamed for both');
    await expectToHear(renamed('Renamed for both'));
  });

  it('can be opened again even if the cloud service has told it not to reconnect', async () => {
    for (const socket of sockets) await socket.close({ code: 3500, reason: 'disconnect' });
    await expectToHear(['disconnect', undefined]);
    await follow();
    await expectToHear(['connect', undefined], signal('stream_recovered'));
  });
});

import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { serve } from '@hono/node-server';
import { Centrifuge } from 'centrifuge';
import { Hono } from 'hono';
import Database from 'libsql';
import WebSocket from 'ws';
import {
  type ConversationCommand,
  ORIGIN_RUNTIME_HEADER,
  RUNTIME_LINK_PATH,
  type RuntimeToService,
  type ServiceToRuntime,
  type TurnReport,
} from '../../runtime-link';
import type { Caller, CloudArea, CloudContext, CloudEnvironment } from '../area';
import { requireCaller } from '../caller-checks';
import { failureAnswer } from '../failure-answer';
import { createRealtime } from '../realtime';
import { type ConversationHost, createConversationActors } from '.';
import type { ActorTiming } from './conversation-actors';
import type { ActorProjection, CommandRecord } from './records';

/** The parts under test on a real server and a real database; accounts and conversations are given. */
export interface ServiceFixture {
  address: string;
  realtime: ReturnType<typeof createRealtime>;
  actors: ReturnType<typeof createConversationActors>;
  hosts: Map<string, ConversationHost>;
  collaborators: Map<string, string[]>;
  request(user: string, method: string, path: string, body?: unknown): Promise<Response>;
  /** Ends without any farewell to the parts, as a kill does. */
  kill(): Promise<void>;
  close(): Promise<void>;
}

export function temporaryFolder(): { path: string; remove(): void } {
  const path = mkdtempSync(join(tmpdir(), 'vostrel-cloud-'));
  return { path, remove: () => rmSync(path, { recursive: true, force: true }) };
}

const callerOf = (token: string): Caller | null =>
  token.startsWith('token-')
    ? { userId: token.slice('token-'.length), sessionId: `session-${token}` }
    : null;

export async function startFixture(
  folder: string,
  options: {
    timing?: ActorTiming;
    port?: number;
    areas?: (context: CloudContext, fixture: () => ServiceFixture) => CloudArea[];
  } = {},
): Promise<ServiceFixture> {
  const database = new Database(join(folder, 'cloud.db'));
  database.pragma('journal_mode = WAL');
  database.pragma('synchronous = FULL');
  const hosts = new Map<string, ConversationHost>();
  const collaborators = new Map<string, string[]>();
  let address = '';
  const context: CloudContext = {
    database,
    now: Date.now,
    keyFor: (purpose) => createHash('sha256').update(purpose).digest(),
    verifyAccessToken: async (token) => callerOf(token),
    publish: (channel, data) => realtime.publish(channel, data),
    conversationRole(userId, id) {
      if (hosts.get(id)?.userId === userId) return 'host';
      return collaborators.get(id)?.includes(userId) ? 'collaborator' : null;
    },
    projectRole: () => null,
    address: () => address,
  };
  const realtime = createRealtime(context);
  const actors = createConversationActors(
    context,
    {
      host: (id) => hosts.get(id) ?? null,
      audience: (id) => [hosts.get(id)?.userId ?? '', ...(collaborators.get(id) ?? [])],
      moveHost(userId, id, checkoutBindingId) {
        hosts.set(id, { userId, originRuntimeId: checkoutBindingId });
        return true;
      },
      checkout: (id) => ({ projectId: `project-of-${id}`, projectPath: '/p', checkoutId: 'ck' }),
    },
    options.timing,
  );
  const app = new Hono<CloudEnvironment>();
  app.onError(failureAnswer);
  app.use(requireCaller(context));
  let fixture: ServiceFixture;
  const areas = [realtime.area, actors.area, ...(options.areas?.(context, () => fixture) ?? [])];
  for (const area of areas) area.routes?.(app);
  const server = await new Promise<Server>((resolve) => {
    const started = serve(
      { fetch: app.fetch, port: options.port ?? 0, hostname: '127.0.0.1' },
      () => resolve(started as Server),
    );
  });
  server.on('upgrade', (request, socket, head) => {
    const taken =
      realtime.handleUpgrade(request, socket, head) || actors.handleUpgrade(request, socket, head);
    if (!taken) socket.destroy();
  });
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const stopServer = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
    });
  fixture = {
    address,
    realtime,
    actors,
    hosts,
    collaborators,
    request: (user, method, path, body) =>
      fetch(address + path, {
        method,
        headers: { Authorization: `Bearer token-${user}`, 'Content-Type': 'application/json' },
        body: body === undefined ? undefined : JSON.stringify(body),
      }),
    async kill() {
      database.close();
      await Promise.allSettled(areas.map((area) => area.close?.()));
      await stopServer();
    },
    async close() {
      for (const area of areas) await area.close?.();
      await stopServer();
      database.close();
    },
  };
  return fixture;
}

export function command(id: string, rest: Partial<ConversationCommand> = {}) {
  return { command: { command_id: id, kind: 'send', content: `text of ${id}`, ...rest } };
}

export async function postCommand(
  service: ServiceFixture,
  user: string,
  conversationId: string,
  body: ReturnType<typeof command>,
): Promise<{ duplicate: boolean; stored: CommandRecord }> {
  const path = `/agents/conversation-actors/${conversationId}/commands`;
  const response = await service.request(user, 'POST', path, body);
  if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
  return response.json() as Promise<{ duplicate: boolean; stored: CommandRecord }>;
}

export async function readProjection(
  service: ServiceFixture,
  user: string,
  conversationId: string,
  query = '',
): Promise<ActorProjection> {
  const path = `/agents/conversation-actors/${conversationId}/projection${query}`;
  const response = await service.request(user, 'GET', path);
  if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
  return response.json() as Promise<ActorProjection>;
}

/** An agent runtime as far as the service sees it: what it was told, and reports by hand. */
export async function connectRuntime(
  service: ServiceFixture,
  user: string,
  originRuntimeId: string,
  running: { conversation_id: string; command_id: string }[] = [],
) {
  const socket = new WebSocket(service.address.replace('http', 'ws') + RUNTIME_LINK_PATH, {
    headers: { Authorization: `Bearer token-${user}`, [ORIGIN_RUNTIME_HEADER]: originRuntimeId },
  });
  const received: ServiceToRuntime[] = [];
  let notify = () => {};
  socket.on('message', (data) => {
    received.push(JSON.parse(String(data)));
    notify();
  });
  await new Promise((resolve, reject) => {
    socket.on('open', resolve);
    socket.on('error', reject);
  });
  const send = (message: RuntimeToService) => socket.send(JSON.stringify(message));
  const runtime = {
    received,
    send,
    close: () => socket.close(),
    /** Takes the oldest unread message of a type. */
    async next<T extends ServiceToRuntime['type']>(
      type: T,
    ): Promise<Extract<ServiceToRuntime, { type: T }>> {
      for (;;) {
        const index = received.findIndex((message) => message.type === type);
        const [found] = index < 0 ? [] : received.splice(index, 1);
        if (found) return found as Extract<ServiceToRuntime, { type: T }>;
        await new Promise<void>((resolve) => {
          notify = resolve;
        });
      }
    },
    report(
      conversationId: string,
      commandId: string,
      revision: number,
      status: TurnReport['status'],
      text = '',
    ) {
      send({
        type: 'turn.report',
        report: {
          conversation_id: conversationId,
          command_id: commandId,
          revision,
          status,
          units: text ? [{ type: 'markdown', data: { text } }] : [],
          error: null,
          metadata: {},
        },
      });
    },
  };
  send({ type: 'register', origin_runtime_id: originRuntimeId, running });
  await runtime.next('registered');
  return runtime;
}

/** The official client, signed in as one of the users. */
export function connectRealtime(service: ServiceFixture, user: string): Centrifuge {
  const endpoint = `${service.address.replace('http', 'ws')}/connection/websocket`;
  const client = new Centrifuge(endpoint, {
    websocket: WebSocket,
    minReconnectDelay: 20,
    maxReconnectDelay: 100,
    getToken: async () => {
      const response = await service.request(user, 'POST', '/auth/centrifugo-token');
      return ((await response.json()) as { token: string }).token;
    },
  });
  client.connect();
  return client;
}

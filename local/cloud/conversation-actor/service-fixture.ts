/*
 * Starts the conversation actor service on a loopback port, with a database file in a given
 * folder, and offers helpers that talk to it over HTTP or as simulated clients. The accounts exist
 * only as tokens of the form `token-<user>`. Who hosts a conversation and who collaborates in it
 * is kept in two maps on the fixture. The role check and the actor callbacks read these maps on
 * every call, so a test can change them while the service runs. Helpers take the fixture and a
 * user name, and send requests with that user's token.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { serve } from '@hono/node-server';
import { Hono } from 'hono';
import type Database from 'libsql';
import type { ConversationCommand, OpenTurn } from '../../runtime-link';
import { createErrorResponse } from '../error-response';
import { createRealtimeServer } from '../realtime';
import { readWholeBodyBeforeRoutes } from '../request-body';
import { requireAccessToken } from '../request-checks';
import type { Caller, CloudContext, CloudEnvironment, CloudServiceModule } from '../service-module';
import { openDatabase } from '../tables/open-database';
import { connectRealtimeClient, connectSimulatedAgentRuntime } from '../test-clients';
import { handleWebsockets } from '../websockets';
import { type ConversationHost, createConversationActorSystem } from '.';
import type { ActorTiming } from './conversation-actors';
import type { ActorProjection, CommandRecord } from './records';

/**
 * A test server with the realtime service and the conversation actors, which process the events of each conversation.
 * The database is real, but accounts and conversations are simulated.
 */
export interface ServiceFixture {
  address: string;
  database: Database.Database;
  realtime: ReturnType<typeof createRealtimeServer>;
  actors: ReturnType<typeof createConversationActorSystem>;
  hosts: Map<string, ConversationHost>;
  collaborators: Map<string, string[]>;
  request(user: string, method: string, path: string, body?: unknown): Promise<Response>;
  /** Ends the service abruptly, as if its process were killed. */
  kill(): Promise<void>;
  close(): Promise<void>;
}

export function createTemporaryFolder(): { path: string; remove(): void } {
  const path = mkdtempSync(join(tmpdir(), 'vostrel-cloud-'));
  return { path, remove: () => rmSync(path, { recursive: true, force: true }) };
}

/**
 * For example, `token-ann` gives the user `ann` with the session `session-token-ann`. A token
 * without the prefix gives null.
 */
const callerOf = (token: string): Caller | null =>
  token.startsWith('token-')
    ? { userId: token.slice('token-'.length), sessionId: `session-${token}` }
    : null;

/**
 * The folder must outlive the service. Starting again with the same folder opens the same database
 * file, but `hosts` and `collaborators` start empty, so a test that restarts the service has to
 * fill them again.
 */
export async function startTestActorService(
  folder: string,
  options: {
    timing?: ActorTiming;
    port?: number;
    createModules?: (context: CloudContext, fixture: () => ServiceFixture) => CloudServiceModule[];
  } = {},
): Promise<ServiceFixture> {
  const database = openDatabase(join(folder, 'cloud.db'));
  const hosts = new Map<string, ConversationHost>();
  const collaborators = new Map<string, string[]>();
  // Stays empty until the server listens. The context reads this variable through a function, so
  // it sees the final value although it is created earlier.
  let address = '';
  const context: CloudContext = {
    database,
    now: Date.now,
    // The key depends only on the purpose, so a service that is restarted on the same database
    // derives the same keys.
    keyFor: (purpose) => createHash('sha256').update(purpose).digest(),
    verifyAccessToken: async (token) => callerOf(token),
    isSignedIn: () => true,
    // `realtime` is declared further down, because it needs this context. Publishing therefore
    // works only after `createRealtimeServer` has returned.
    publish: (channel, data) => realtime.publish(channel, data),
    // The host is checked first, so a host who is also listed as a collaborator still counts as
    // host. An unknown conversation gives null.
    conversationRole(userId, id) {
      if (hosts.get(id)?.userId === userId) return 'host';
      return collaborators.get(id)?.includes(userId) ? 'collaborator' : null;
    },
    projectRole: () => null,
    address: () => address,
  };
  const realtime = createRealtimeServer(context);
  const actors = createConversationActorSystem(
    context,
    {
      host: (id) => hosts.get(id) ?? null,
      parent: () => null,
      audience: (id) => [hosts.get(id)?.userId ?? '', ...(collaborators.get(id) ?? [])],
      moveHost(userId, id, checkoutBindingId) {
        // Replaces the whole entry, so an `isArchived` flag of the previous host is dropped as
        // well.
        hosts.set(id, { userId, originRuntimeId: checkoutBindingId });
        return true;
      },
      restoreFromArchive(id) {
        const host = hosts.get(id);
        if (host) hosts.set(id, { ...host, isArchived: false });
      },
      checkout: (id) => ({ projectId: `project-of-${id}`, projectPath: '/p', checkoutId: 'ck' }),
    },
    options.timing,
  );
  const app = new Hono<CloudEnvironment>();
  app.onError(createErrorResponse);
  // Middleware runs in the order of registration. Both handlers must be added before the routes of
  // the modules, or these routes would answer without them.
  app.use(readWholeBodyBeforeRoutes);
  app.use(requireAccessToken(context));
  // Modules are created before the fixture exists, so `createModules` gets a function. It returns
  // undefined until startup has finished, so modules may call it only later, such as while
  // handling a request.
  let fixture: ServiceFixture;
  const modules = [
    realtime.module,
    actors.module,
    ...(options.createModules?.(context, () => fixture) ?? []),
  ];
  for (const module of modules) module.routes?.(app);
  const server = await new Promise<Server>((resolve) => {
    // Port 0 lets the system choose a free port, so several services can run side by side. A test
    // passes a fixed port if a restarted service must keep its address.
    const started = serve(
      { fetch: app.fetch, port: options.port ?? 0, hostname: '127.0.0.1' },
      () => resolve(started as Server),
    );
  });
  handleWebsockets(server, modules);
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const stopServer = () =>
    new Promise<void>((resolve) => {
      // `close` calls back only once all connections have ended. Idle keep-alive connections could
      // delay that, so they are cut right afterwards.
      server.close(() => resolve());
      server.closeAllConnections();
    });
  fixture = {
    address,
    database,
    realtime,
    actors,
    hosts,
    collaborators,
    // Only an undefined body is left out. Null is sent as the JSON text `null`.
    request: (user, method, path, body) =>
      fetch(address + path, {
        method,
        headers: { Authorization: `Bearer token-${user}`, 'Content-Type': 'application/json' },
        body: body === undefined ? undefined : JSON.stringify(body),
      }),
    async kill() {
      // The database goes first, so that nothing the modules try to write while closing is stored.
      // Rejections that result from this are ignored.
      database.close();
      await Promise.allSettled(modules.map((module) => module.close?.()));
      await stopServer();
    },
    async close() {
      // Closes the modules one after the other while the database is still open, so that they can
      // store what is pending.
      for (const module of modules) await module.close?.();
      await stopServer();
      database.close();
    },
  };
  return fixture;
}

export function command(id: string, rest: Partial<ConversationCommand> = {}) {
  // `rest` comes last and can replace the defaults: `command('c1', { content: 'hi' })` keeps the
  // kind `send`, but has the content `hi`.
  return { command: { command_id: id, kind: 'send', content: `text of ${id}`, ...rest } };
}

/**
 * Throws an error with the status and the response text if the service refuses the command. To
 * examine a refusal itself, call `service.request` directly.
 */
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

export async function fetchConversationCommandsAndState(
  service: ServiceFixture,
  userName: string,
  conversationId: string,
  queryString = '',
): Promise<ActorProjection> {
  // `queryString` is appended unchanged, so it must include its leading question mark.
  const path = `/agents/conversation-actors/${conversationId}/projection${queryString}`;
  const response = await service.request(userName, 'GET', path);
  if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
  return response.json() as Promise<ActorProjection>;
}

export const connectRuntime = (
  service: ServiceFixture,
  user: string,
  originRuntimeId: string,
  running?: OpenTurn[],
) => connectSimulatedAgentRuntime(service.address, `token-${user}`, originRuntimeId, running);

export const connectTestRealtimeClient = (service: ServiceFixture, user: string) =>
  connectRealtimeClient(service.address, () =>
    service.request(user, 'POST', '/auth/centrifugo-token'),
  );

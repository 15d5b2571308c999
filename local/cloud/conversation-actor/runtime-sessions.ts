import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { z } from 'zod';
import { closeIfUnresponsive } from '../../heartbeat';
import type { OpenTurn, RuntimeToService, ServiceToRuntime } from '../../runtime-link';
import { parseUntrustedJson } from '../parse-untrusted-json';
import type { Caller, CloudContext } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { refuseWebsocket } from '../websockets';
import type { RuntimeSession } from './contract';

const LARGEST_MESSAGE = 64 * 1024 * 1024;
/** The close code for a connection whose user has signed out. */
const SIGNED_OUT = 4003;

const record = z.record(z.string(), z.unknown());

const turnReport = z.object({
  conversation_id: z.string(),
  command_id: z.string(),
  revision: z.number().int().positive(),
  status: z.enum(['streaming', 'completed', 'interrupted', 'canceled', 'failed']),
  units: z.array(z.object({ type: z.string(), data: record })),
  error: z
    .object({
      code: z.string(),
      message: z.string(),
      retryable: z.boolean(),
      suggested_action: z.string().optional(),
      reset_at: z.number().optional(),
    })
    .nullable(),
  metadata: record,
  steering_command_ids: z.array(z.string()).optional(),
});

const runtimeMessage: z.ZodType<RuntimeToService> = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('register'),
    origin_runtime_id: z.string().min(1).max(200),
    running: z.array(
      z.object({
        conversation_id: z.string(),
        command_id: z.string(),
        steering_command_ids: z.array(z.string()).optional(),
      }),
    ),
    with_tasks: z.array(z.string()).optional(),
    proof_digest: z.string().optional(),
  }),
  z.object({ type: z.literal('turn.report'), report: turnReport }),
  z.object({
    type: z.literal('turn.steered'),
    conversation_id: z.string(),
    command_id: z.string(),
    steering_command_id: z.string(),
  }),
  z.object({
    type: z.literal('conversation.event'),
    conversation_id: z.string(),
    event: record,
  }),
]);

type Registration = Extract<RuntimeToService, { type: 'register' }>;

export interface ConnectedRuntime extends RuntimeSession {
  /** The turns that the runtime was working on when it connected. */
  openTurns: OpenTurn[];
  /** The conversations in which background tasks were running when the runtime connected. */
  withTasks: string[];
  /** The SHA-256 hash of the token that proves that a request belongs to this runtime. */
  proofDigest: string | null;
  /** Whether the connection was closed because its user signed out. */
  hasSignedOut?: boolean;
  send(message: ServiceToRuntime): void;
  /**
   * Closes the connection because something couldn't be stored. The runtime reconnects and sends its current state
   * again.
   */
  reconnect(): void;
}

export interface RuntimeSessionEvents {
  registering(): void;
  registered(runtime: ConnectedRuntime): void;
  message(
    runtime: ConnectedRuntime,
    message: Exclude<RuntimeToService, { type: 'register' }>,
  ): void;
  lost(): void;
}

/** Manages the websocket connections of the agent runtimes. Each computer of a user has at most one live connection. */
export function createRuntimeSessionManager(
  context: Pick<CloudContext, 'database' | 'verifyAccessToken'>,
  events: RuntimeSessionEvents,
) {
  const nextGeneration = createPreparedStatementFactory(context.database).one<{
    generation: number;
  }>(
    `INSERT INTO runtime_generations (user_id, origin_runtime_id, generation) VALUES (?, ?, 1)
     ON CONFLICT (user_id, origin_runtime_id) DO UPDATE SET generation = generation + 1
     RETURNING generation`,
  );
  const server = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE });
  const live = new Map<string, { runtime: ConnectedRuntime; socket: WebSocket }>();
  /** Maps each WebSocket to the session of the user who opened it. */
  const openedBy = new Map<WebSocket, string>();
  const keyOf = (userId: string, originRuntimeId: string) => `${userId}\n${originRuntimeId}`;

  function register(
    userId: string,
    { origin_runtime_id: originRuntimeId, running, with_tasks = [], proof_digest }: Registration,
    socket: WebSocket,
  ): ConnectedRuntime {
    const key = keyOf(userId, originRuntimeId);
    const previous = live.get(key);
    const generation = nextGeneration(userId, originRuntimeId)?.generation ?? 1;
    const runtime: ConnectedRuntime = {
      userId,
      originRuntimeId,
      runtimeId: originRuntimeId,
      generation,
      openTurns: running,
      withTasks: with_tasks,
      proofDigest: proof_digest ?? null,
      send: (message) => socket.send(JSON.stringify(message)),
      reconnect: () => socket.close(1011, 'not stored'),
    };
    live.set(key, { runtime, socket });
    previous?.socket.close(4001, 'replaced');
    return runtime;
  }

  function serve({ userId, sessionId }: Caller, socket: WebSocket): void {
    openedBy.set(socket, sessionId);
    let runtime: ConnectedRuntime | null = null;
    closeIfUnresponsive(socket);
    socket.on('error', (error) => console.warn('[cloud] Runtime link failed:', error.message));
    socket.on('close', (code) => {
      openedBy.delete(socket);
      if (!runtime) return;
      const key = keyOf(runtime.userId, runtime.originRuntimeId);
      if (live.get(key)?.runtime !== runtime) return;
      live.delete(key);
      runtime.hasSignedOut = code === SIGNED_OUT;
      try {
        events.lost();
      } catch (error) {
        console.error(
          '[cloud] The lost connection of an agent runtime could not be recorded:',
          error,
        );
      }
    });
    socket.on('message', (data) => {
      let message: RuntimeToService;
      try {
        message = runtimeMessage.parse(parseUntrustedJson(String(data)));
      } catch {
        socket.close(1008, 'invalid message');
        return;
      }
      try {
        take(message);
      } catch (error) {
        // The most likely reason is a full disk. The service must keep running, and the runtime must send the message
        // again.
        console.error('[cloud] A message from an agent runtime could not be stored:', error);
        socket.close(1011, 'not stored');
      }
    });

    function take(message: RuntimeToService): void {
      if (message.type !== 'register') {
        if (runtime) events.message(runtime, message);
        return;
      }
      if (runtime) return;
      events.registering();
      runtime = register(userId, message, socket);
      runtime.send({
        type: 'registered',
        runtime_id: runtime.runtimeId,
        generation: runtime.generation,
        user_id: userId,
      });
      events.registered(runtime);
    }
  }

  return {
    find: (userId: string, originRuntimeId: string): ConnectedRuntime | null =>
      live.get(keyOf(userId, originRuntimeId))?.runtime ?? null,

    of: (userId: string): ConnectedRuntime[] =>
      [...live.values()].map((entry) => entry.runtime).filter((entry) => entry.userId === userId),

    async takeWebsocket(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
      // Refuses connections from web pages, because only agent runtimes may connect here. Web pages always send an
      // `Origin` header, and agent runtimes never do.
      if (request.headers.origin) {
        refuseWebsocket(socket, '403 Forbidden');
        return;
      }
      const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1];
      const caller = token ? await context.verifyAccessToken(token) : null;
      if (caller) server.handleUpgrade(request, socket, head, (ws) => serve(caller, ws));
      else refuseWebsocket(socket, '401 Unauthorized');
    },

    disconnectSession(sessionId: string): void {
      for (const [socket, opener] of openedBy) {
        if (opener === sessionId) socket.close(SIGNED_OUT, 'signed out');
      }
    },

    close(): void {
      for (const { socket } of live.values()) socket.close(1001, 'shutting down');
      live.clear();
      for (const client of server.clients) client.terminate();
      server.close();
    },
  };
}

export type RuntimeSessionManager = ReturnType<typeof createRuntimeSessionManager>;

import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import type Database from 'libsql';

/** Who is asking, read from the access token before any route runs. */
export interface Caller {
  userId: string;
  /** The signed-in session that the token belongs to. */
  sessionId: string;
}

export type ConversationRole = 'host' | 'collaborator';
export type ProjectRole = 'owner' | 'member';

/** What every area of the service is given. */
export interface CloudContext {
  /** One connection for the whole service; an acknowledged write has reached the disk. */
  database: Database.Database;
  /** Milliseconds since the epoch. */
  now(): number;
  /** The caller of an access token, or null when it is wrong or has expired. */
  verifyAccessToken(token: string): Promise<Caller | null>;
  /** Whether the caller's session goes on; other tokens than access tokens outlive it. */
  isSignedIn(caller: Caller): boolean;
  /** A key of this installation for one purpose, 32 bytes; the same after every start. */
  keyFor(purpose: string): Uint8Array;
  /** Sends to everyone who is subscribed, in the order of the calls. */
  publish(channel: string, data: Record<string, unknown>): void;
  conversationRole(userId: string, conversationId: string): ConversationRole | null;
  projectRole(userId: string, projectId: string): ProjectRole | null;
  /** The service's own address, such as "http://127.0.0.1:48731". */
  address(): string;
}

export type CloudEnvironment = {
  Variables: { caller: Caller; body: Buffer<ArrayBuffer> };
  Bindings: HttpBindings;
};

/** Makes a websocket of a request that asks for one, or refuses it. */
export type WebsocketHandler = (
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
) => void | Promise<void>;

/** A part of the service: its endpoints behind the shared checks, and what it ends at shut-down. */
export interface CloudServiceModule {
  name: string;
  /** Endpoints that carry no access token and check on their own who may use them. */
  openRoutes?(app: Hono<CloudEnvironment>): void;
  routes?(app: Hono<CloudEnvironment>): void;
  /** By path; each checks on its own who may open it. */
  websockets?: Record<string, WebsocketHandler>;
  /** Once the service is heard. */
  start?(): void;
  close?(): Promise<void>;
}

/** A refusal that reaches the caller in the service's own form. */
export class CloudError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly retryable = false,
  ) {
    super(message);
    this.name = 'CloudError';
  }
}

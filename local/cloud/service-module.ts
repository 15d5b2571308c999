import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import type Database from 'libsql';

/** The user and session that sent a request, read from its access token before any route runs. */
export interface Caller {
  userId: string;
  /** The signed-in session to which the access token belongs. */
  sessionId: string;
}

export type ConversationRole = 'host' | 'collaborator';
export type ProjectRole = 'owner' | 'member';

/** The functions and data that all parts of the service share. */
export interface CloudContext {
  /** The only connection to the database. When a call that changes data returns, the change is already on the disk. */
  database: Database.Database;
  /** Returns the current time in milliseconds since the epoch. */
  now(): number;
  /** Returns the caller to whom an access token belongs, or null if the token is invalid or has expired. */
  verifyAccessToken(token: string): Promise<Caller | null>;
  /**
   * Returns whether the caller's session still exists. Access tokens don't need this check, because `verifyAccessToken`
   * includes it. Other tokens can outlive their session.
   */
  isSignedIn(caller: Caller): boolean;
  /** Returns this installation's key for one purpose: 32 bytes, which are the same after every start. */
  keyFor(purpose: string): Uint8Array;
  /** Sends a message to all subscribers of a channel. Messages arrive in the order of the calls. */
  publish(channel: string, data: Record<string, unknown>): void;
  conversationRole(userId: string, conversationId: string): ConversationRole | null;
  projectRole(userId: string, projectId: string): ProjectRole | null;
  /** Returns the address of the service, such as "http://127.0.0.1:48731". */
  address(): string;
}

export type CloudEnvironment = {
  Variables: { caller: Caller; body: Buffer<ArrayBuffer> };
  Bindings: HttpBindings;
};

/** Accepts a request for a websocket, or refuses it. */
export type WebsocketHandler = (
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
) => void | Promise<void>;

/** A part of the service, such as sign-in or search: its endpoints, and functions to start and close it. */
export interface CloudServiceModule {
  name: string;
  /** Registers endpoints that need no access token, and check by themselves who may use them. */
  openRoutes?(app: Hono<CloudEnvironment>): void;
  routes?(app: Hono<CloudEnvironment>): void;
  /** The websocket endpoints by their path. Each endpoint checks by itself who may connect. */
  websockets?: Record<string, WebsocketHandler>;
  /** Called as soon as the service accepts requests. */
  start?(): void;
  close?(): Promise<void>;
}

/** An error whose status, code and message are sent to the caller. */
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

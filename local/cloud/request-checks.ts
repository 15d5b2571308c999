import type { IncomingMessage } from 'node:http';
import type { Context, MiddlewareHandler } from 'hono';
import { cors } from 'hono/cors';
import { isPeerOwnedByUser } from '../../base/node/system/mac-system';
import { findPeerOwner } from '../../base/node/system/peer-owner';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type ConversationRole,
} from './service-module';

export const RELEASE_ORIGIN = 'https://app.vostrel.localhost';

/** What a page of another site can neither choose nor leave out. */
export interface RequestSource {
  host: string | undefined;
  origin: string | undefined;
}

export interface AllowedSources {
  port: number;
  /** Pages that may call the service across origins. */
  pageOrigins: string[];
}

/** Any web page can send requests to this computer: only our own pages and programs are heard. */
export function isForbiddenRequestSource(source: RequestSource, allowed: AllowedSources): boolean {
  const ownHosts = [`127.0.0.1:${allowed.port}`, `localhost:${allowed.port}`];
  if (!ownHosts.includes(source.host ?? '')) return true;
  if (source.origin === undefined) return false;
  const ownOrigins = ownHosts.map((host) => `http://${host}`);
  return ![...allowed.pageOrigins, ...ownOrigins].includes(source.origin);
}

export const readRequestSource = (request: IncomingMessage): RequestSource => ({
  host: request.headers.host,
  origin: request.headers.origin,
});

export function refuseForeignOrigins(
  allowed: () => AllowedSources,
): MiddlewareHandler<CloudEnvironment> {
  return async (c, next) => {
    if (isForbiddenRequestSource(readRequestSource(c.env.incoming), allowed())) {
      throw new CloudError(403, 'origin_refused', 'This page may not use the service.');
    }
    await next();
  };
}

export const allowPageOrigins = (pageOrigins: string[]): MiddlewareHandler =>
  cors({
    origin: pageOrigins,
    credentials: true,
    allowMethods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    exposeHeaders: ['X-Vostrel-Source-SHA256', 'X-Vostrel-PDF-Pages'],
    maxAge: 600,
  });

export function requireAccessToken(context: CloudContext): MiddlewareHandler<CloudEnvironment> {
  return async (c, next) => {
    const token = /^Bearer (.+)$/.exec(c.req.header('Authorization') ?? '')?.[1];
    const caller = token ? await context.verifyAccessToken(token) : null;
    if (!caller) throw new CloudError(401, 'not_signed_in', 'Sign in to continue.');
    c.set('caller', caller);
    await next();
  };
}

const notOwner = () =>
  new CloudError(403, 'forbidden', 'Only the user who runs this service can do this.');

/**
 * Others who work on this computer reach the service too, and a sign-in asks for no password: it is for
 * its own user alone. Where the system does not tell who asks, a secret in the request has to.
 */
export const refuseOtherUsers: MiddlewareHandler<CloudEnvironment> = async (c, next) => {
  const end = await findPeerOwner(c.env.incoming.socket);
  if (end !== 'self' && end !== 'unknown') throw notOwner();
  await next();
};

/** The same for a request without such a secret: each system shows its user's own connections, at least. */
export async function refuseUnidentifiedUsers({ env }: Context<CloudEnvironment>): Promise<void> {
  const { socket } = env.incoming;
  if ((await findPeerOwner(socket)) === 'unknown' && !(await isPeerOwnedByUser(socket)))
    throw notOwner();
}

/** A body says its length beforehand, so that none is read that is too long. */
export function limitBodySize(limitFor: (path: string) => number): MiddlewareHandler<CloudEnvironment> {
  return async (c, next) => {
    if (c.req.header('Transfer-Encoding')) {
      throw new CloudError(411, 'length_required', 'The request does not say how long it is.');
    }
    if (Number(c.req.header('Content-Length') ?? 0) > limitFor(c.req.path)) {
      throw new CloudError(413, 'request_too_large', 'The request is too large.');
    }
    await next();
  };
}

/** The conversation, by default the one that the path names, once the caller is known to take part in it. */
export function requireParticipant(
  context: Pick<CloudContext, 'conversationRole'>,
  c: Context<CloudEnvironment>,
  id = c.req.param('id') ?? '',
): { id: string; role: ConversationRole } {
  const role = context.conversationRole(c.get('caller').userId, id);
  if (!role) throw new CloudError(404, 'conversation_not_found', 'Conversation not found.');
  return { id, role };
}

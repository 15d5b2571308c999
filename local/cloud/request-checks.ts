import type { IncomingMessage } from 'node:http';
import type { Context, MiddlewareHandler } from 'hono';
import { cors } from 'hono/cors';
import { isConnectedProgramOwnedByCurrentUser } from '../../base/node/system/mac-system';
import { findUserAtOtherEnd } from '../../base/node/system/peer-owner';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type ConversationRole,
} from './service-module';

export const RELEASE_ORIGIN = 'https://app.vostrel.localhost';

/** The request headers that a web page can neither choose nor omit. */
export interface RequestSource {
  host: string | undefined;
  origin: string | undefined;
}

export interface AllowedSources {
  port: number;
  /** The origins of pages, besides the service's own, that may send requests to it. */
  pageOrigins: string[];
}

/**
 * Returns whether a request must be refused. Every web page can send requests to this computer, but only Vostrel's own
 * pages and programs may use the service.
 */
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

/** Refuses requests from web pages that don't belong to Vostrel. */
export function refuseForeignOrigins(
  getAllowedSources: () => AllowedSources,
): MiddlewareHandler<CloudEnvironment> {
  return async (c, next) => {
    if (isForbiddenRequestSource(readRequestSource(c.env.incoming), getAllowedSources())) {
      throw new CloudError(
        403,
        'origin_refused',
        'This web page has no access to Vostrel’s cloud service.',
      );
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
  new CloudError(
    403,
    'forbidden',
    'Only the user who started Vostrel on this computer can do this.',
  );

/** Refuses requests from other users of this computer. Accepts a request if its user can't be determined. */
export const refuseOtherOsUsers: MiddlewareHandler<CloudEnvironment> = async (c, next) => {
  const owner = await findUserAtOtherEnd(c.env.incoming.socket);
  if (owner !== 'self' && owner !== 'unknown') throw notOwner();
  await next();
};

/**
 * Refuses requests unless the operating system confirms that they come from this user. Unlike `refuseOtherOsUsers`,
 * also refuses a request if the operating system can't tell who has sent it.
 */
export async function requireRequestFromCurrentOsUser({
  env,
}: Context<CloudEnvironment>): Promise<void> {
  const { socket } = env.incoming;
  const owner = await findUserAtOtherEnd(socket);
  if (owner !== 'unknown') return;
  const isConfirmed = await isConnectedProgramOwnedByCurrentUser(socket);
  if (!isConfirmed) throw notOwner();
}

/**
 * Refuses requests with a body that is too large. The size is checked before the body is read, so requests must state
 * it in a header.
 */
export function limitBodySize(
  getMaxBytes: (path: string) => number,
): MiddlewareHandler<CloudEnvironment> {
  return async (c, next) => {
    if (c.req.header('Transfer-Encoding')) {
      throw new CloudError(411, 'length_required', 'The request has no Content-Length header.');
    }
    if (Number(c.req.header('Content-Length') ?? 0) > getMaxBytes(c.req.path)) {
      throw new CloudError(413, 'request_too_large', 'The request is too large.');
    }
    await next();
  };
}

/**
 * Returns a conversation's ID and the caller's role in it. Throws an error if the caller doesn't take part in it. By
 * default, uses the ID in the request's path.
 */
export function requireParticipant(
  context: Pick<CloudContext, 'conversationRole'>,
  c: Context<CloudEnvironment>,
  id = c.req.param('id') ?? '',
): { id: string; role: ConversationRole } {
  const role = context.conversationRole(c.get('caller').userId, id);
  if (!role) throw new CloudError(404, 'conversation_not_found', 'Chat not found.');
  return { id, role };
}

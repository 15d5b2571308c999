import type { Context, Hono, MiddlewareHandler } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { z } from 'zod';
import { readBody } from './request-body';
import type { CloudContext, CloudEnvironment } from './service-module';

const requestFault = {
  method: z.string().optional(),
  /** The beginning of the request's path. “*” matches any single segment, such as an ID. */
  path: z.string(),
  /** How many requests are affected. By default, all requests are affected until the faults are removed. */
  times: z.number().int().positive().optional(),
};

const faultSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('late'), milliseconds: z.number().nonnegative(), ...requestFault }),
  z.object({
    kind: z.literal('status'),
    status: z.number().int().min(200).max(599),
    body: z.unknown().optional(),
    ...requestFault,
  }),
  z.object({ kind: z.literal('drop-before'), ...requestFault }),
  /** Processes the request, but drops the connection instead of sending the response. */
  z.object({ kind: z.literal('drop-after'), ...requestFault }),
  /**
   * Forwards the request to another server, with its original headers. If that server sends the request back to this
   * one, it isn't forwarded again.
   */
  z.object({ kind: z.literal('forward'), to: z.url(), ...requestFault }),
  /** Drops the next messages on a channel. `times` is the number of messages, and `type` limits them to one type. */
  z.object({
    kind: z.literal('skip-frame'),
    channel: z.string(),
    type: z.string().optional(),
    times: z.number().int().positive().default(1),
  }),
  z.object({
    kind: z.literal('publish'),
    channel: z.string(),
    data: z.record(z.string(), z.unknown()),
  }),
  /** Makes all access tokens issued so far expire. Refresh tokens remain valid. */
  z.object({ kind: z.literal('expire-tokens') }),
]);

export type Fault = z.input<typeof faultSchema>;
type ActiveFault = z.output<typeof faultSchema> & { times?: number };

/** The header that marks a forwarded request, so that it is not forwarded again. */
const FORWARDED = 'X-Vostrel-Forwarded';

/** Forwards a request to another server, and returns its response. */
async function forward(c: Context<CloudEnvironment>, to: string): Promise<Response> {
  const { method, url } = c.req;
  const { pathname, search } = new URL(url);
  const headers = new Headers(c.req.raw.headers);
  for (const name of ['host', 'connection', 'content-length']) headers.delete(name);
  headers.set(FORWARDED, '1');
  const body = c.get('body');
  const hasBody = method !== 'GET' && method !== 'HEAD' && body.byteLength > 0;
  const answer = await fetch(to + pathname + search, { method, headers, ...(hasBody && { body }) });
  const type = answer.headers.get('Content-Type') ?? 'application/json';
  return c.body(await answer.arrayBuffer(), answer.status as ContentfulStatusCode, {
    'Content-Type': type,
  });
}

function matches(pattern: string, path: string): boolean {
  const parts = pattern.split('/');
  const pathParts = path.split('/');
  return parts.every((part, index) => part === '*' || part === pathParts[index]);
}

interface FaultInjector {
  routes(app: Hono<CloudEnvironment>, publish: CloudContext['publish']): void;
  applyFaults: MiddlewareHandler<CloudEnvironment>;
  skipsFrame(channel: string, data: Record<string, unknown>): boolean;
  /**
   * Returns a time in milliseconds since the epoch. All access tokens that were issued before this time count as
   * expired.
   */
  tokensExpiredBefore(): number;
}

/** Injects faults for tests. These routes exist only in a service that a test has started with `--faults`. */
export function createFaultInjector(now: () => number): FaultInjector {
  let active: ActiveFault[] = [];
  let expiredBefore = 0;

  function countDown(fault: ActiveFault) {
    if (fault.times === undefined) return;
    fault.times -= 1;
    if (fault.times === 0) active = active.filter((other) => other !== fault);
  }

  return {
    routes(app, publish) {
      app.post('/test/faults', (c) => {
        const fault = readBody(c, faultSchema);
        if (fault.kind === 'expire-tokens') expiredBefore = now();
        else if (fault.kind === 'publish') publish(fault.channel, fault.data);
        else active.push(fault);
        return c.json({ active: active.length });
      });
      app.delete('/test/faults', (c) => {
        active = [];
        return c.json({ active: 0 });
      });
    },
    async applyFaults(c, next) {
      const fault = active.find(
        (candidate) =>
          'path' in candidate &&
          (!candidate.method || candidate.method === c.req.method) &&
          !(candidate.kind === 'forward' && c.req.header(FORWARDED)) &&
          matches(candidate.path, c.req.path),
      );
      if (!fault || c.req.path === '/test/faults') return next();
      countDown(fault);
      switch (fault.kind) {
        case 'late':
          await new Promise((resolve) => setTimeout(resolve, fault.milliseconds));
          return next();
        case 'status':
          return c.json(fault.body ?? {}, fault.status as ContentfulStatusCode);
        case 'drop-before':
          c.env.incoming.socket.destroy();
          return c.body(null);
        case 'forward':
          return forward(c, fault.to);
        case 'drop-after':
          await next();
          c.env.incoming.socket.destroy();
      }
    },
    skipsFrame(channel, data) {
      const fault = active.find(
        (candidate) =>
          candidate.kind === 'skip-frame' &&
          candidate.channel === channel &&
          (!candidate.type || candidate.type === data.type),
      );
      if (fault) countDown(fault);
      return fault !== undefined;
    },
    tokensExpiredBefore: () => expiredBefore,
  };
}

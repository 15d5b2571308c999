import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { AUTH_RETURN_HEADERS } from './auth-return-page';

export interface LoopbackReply {
  status: number;
  /** A page, or a plain word. */
  body: string;
  /** Once the browser has been answered. */
  after?: () => void;
}

export interface LoopbackListenerOptions {
  /** The one path on which the browser is waited for. */
  path: string;
  host?: string;
  /** Left out, the system picks a free one. */
  port?: number;
  timeoutMs: number;
  onTimeout: () => void;
  /** For requests that are not the awaited one. */
  refuse: (reason: 'method' | 'address' | 'path') => LoopbackReply;
  /** The signal aborts when the browser no longer waits. Null for a request that nobody answers any more. */
  answer: (
    query: URLSearchParams,
    gone: AbortSignal,
  ) => LoopbackReply | Promise<LoopbackReply | null>;
}

export interface LoopbackListener {
  port: number;
  close(): void;
}

export const CALLBACK_HOST = '127.0.0.1';

function reply(response: ServerResponse, { status, body, after }: LoopbackReply): void {
  response.writeHead(status, { ...AUTH_RETURN_HEADERS, Connection: 'close' });
  response.end(body);
  after?.();
}

/** Waits on this computer for the system browser to come back from a sign-in. */
export async function startLoopbackListener({
  path,
  host = CALLBACK_HOST,
  port = 0,
  timeoutMs,
  onTimeout,
  refuse,
  answer,
}: LoopbackListenerOptions): Promise<LoopbackListener> {
  const server = createServer(async (request, response) => {
    if (request.method !== 'GET') return reply(response, refuse('method'));
    const target = request.url ?? '';
    const base = `http://${CALLBACK_HOST}`;
    if (!URL.canParse(target, base)) return reply(response, refuse('address'));
    const { pathname, searchParams } = new URL(target, base);
    if (pathname !== path) return reply(response, refuse('path'));
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    const answered = await answer(searchParams, gone.signal);
    if (answered && !gone.signal.aborted) reply(response, answered);
    else response.destroy();
  });

  server.listen(port, host);
  await once(server, 'listening');
  server.unref();
  let timer: NodeJS.Timeout | undefined;
  const close = () => {
    clearTimeout(timer);
    server.close();
  };
  server.on('error', close);
  timer = setTimeout(() => {
    close();
    onTimeout();
  }, timeoutMs);
  timer.unref();
  return { port: (server.address() as AddressInfo).port, close };
}

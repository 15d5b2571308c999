import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { AUTH_RETURN_HEADERS } from './auth-return-page';

export interface LoopbackReply {
  status: number;
  /** The response's body: an HTML page or plain text. */
  body: string;
  /** Called after the response has been sent, for example to close the server. */
  after?: () => void;
}

export interface LoopbackListenerOptions {
  path: string;
  host?: string;
  /** The port to listen on. By default, the system chooses a free one. */
  port?: number;
  timeoutMs: number;
  onTimeout: () => void;
  createErrorResponse: (reason: 'method' | 'address' | 'path') => LoopbackReply;
  createResponse: (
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

/** Starts a server on this computer to which the system browser returns after a sign-in. */
export async function startLoopbackListener({
  path,
  host = CALLBACK_HOST,
  port = 0,
  timeoutMs,
  onTimeout,
  createErrorResponse,
  createResponse,
}: LoopbackListenerOptions): Promise<LoopbackListener> {
  const server = createServer(async (request, response) => {
    if (request.method !== 'GET') return reply(response, createErrorResponse('method'));
    const target = request.url ?? '';
    const base = `http://${CALLBACK_HOST}`;
    if (!URL.canParse(target, base)) return reply(response, createErrorResponse('address'));
    const { pathname, searchParams } = new URL(target, base);
    if (pathname !== path) return reply(response, createErrorResponse('path'));
    const connectionClosed = new AbortController();
    response.once('close', () => connectionClosed.abort());
    const result = await createResponse(searchParams, connectionClosed.signal);
    if (result && !connectionClosed.signal.aborted) reply(response, result);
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

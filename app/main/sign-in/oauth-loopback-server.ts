import { randomBytes } from 'node:crypto';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type AuthLoginError, parseAuthLoginError } from '../../shared/auth-error';
import { formatAuthLoginError } from '../../shared/auth-login-error-message';
import { AUTH_RETURN_HEADERS, authReturnPage } from './auth-return-page';

export const CALLBACK_HOST = '127.0.0.1';
const CALLBACK_PATH_PREFIX = '/auth/callback';
const LISTEN_TIMEOUT_MS = 600_000;

export interface OAuthLoopbackCallbacks {
  onTicket: (ticket: string) => void;
  onError: (error: AuthLoginError) => void;
  onTimeout: () => void;
}

export interface OAuthLoopbackServer {
  callbackUrl: string;
  close(): void;
}

type CallbackResult =
  | { kind: 'refused'; reason: string }
  | { kind: 'ticket'; ticket: string }
  | { kind: 'error'; error: AuthLoginError };

/** The browser brings exactly one ticket, or exactly one error. */
export function readCallbackResult(query: URLSearchParams): CallbackResult {
  const tickets = query.getAll('ticket');
  const codes = query.getAll('auth_error');
  const providers = query.getAll('provider');
  if (tickets.length > 0 === codes.length > 0) {
    return { kind: 'refused', reason: 'Missing or invalid callback result' };
  }
  const [ticket] = tickets;
  if (ticket !== undefined) {
    return tickets.length === 1 && ticket !== '' && providers.length === 0
      ? { kind: 'ticket', ticket }
      : { kind: 'refused', reason: 'Missing or invalid ticket' };
  }
  const error =
    codes.length === 1 && providers.length <= 1
      ? parseAuthLoginError({ code: codes[0], provider: providers[0] })
      : null;
  return error
    ? { kind: 'error', error }
    : { kind: 'refused', reason: 'Missing or invalid authentication error' };
}

/** Waits on this computer for the end of one sign-in in the system browser. */
export async function startOAuthLoopbackServer(
  { onTicket, onError, onTimeout }: OAuthLoopbackCallbacks,
  timeoutMs = LISTEN_TIMEOUT_MS,
): Promise<OAuthLoopbackServer> {
  const path = `${CALLBACK_PATH_PREFIX}/${randomBytes(32).toString('base64url')}`;
  let callbackUrl = '';
  let timer: NodeJS.Timeout | undefined;

  const server = createServer((request, response) => {
    if (request.method !== 'GET') return respond(response, 405, 'Method not allowed');
    const target = request.url ?? '';
    if (!URL.canParse(target, callbackUrl)) return respond(response, 400, 'Invalid request URL');
    const url = new URL(target, callbackUrl);
    if (url.pathname !== path) return respond(response, 404, 'Not found');

    const result = readCallbackResult(url.searchParams);
    if (result.kind === 'refused') return respond(response, 400, result.reason);
    if (result.kind === 'ticket') {
      const page = authReturnPage({
        title: 'Sign-in complete',
        message: 'Return to Vostrel to continue.',
        autoOpen: true,
      });
      return respond(response, 200, page, () => onTicket(result.ticket));
    }
    const page = authReturnPage({
      title: 'Sign-in incomplete',
      message: formatAuthLoginError(result.error),
    });
    return respond(response, 200, page, () => onError(result.error));
  });

  const close = () => {
    clearTimeout(timer);
    server.close();
  };
  /** With something to do afterwards, this was the one request that was waited for. */
  const respond = (response: ServerResponse, status: number, body: string, then?: () => void) => {
    response.writeHead(status, { ...AUTH_RETURN_HEADERS, Connection: 'close' });
    response.end(body);
    if (!then) return;
    close();
    then();
  };

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, CALLBACK_HOST, () => {
      server.off('error', reject);
      server.on('error', close);
      resolve();
    });
  });
  server.unref();
  callbackUrl = `http://${CALLBACK_HOST}:${(server.address() as AddressInfo).port}${path}`;
  timer = setTimeout(() => {
    close();
    onTimeout();
  }, timeoutMs);
  timer.unref();
  return { callbackUrl, close };
}

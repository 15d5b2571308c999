/*
 * Waits on a local HTTP address for the browser to come back from one sign-in, and passes the
 * ticket or error in its query to the caller. The listener is started first, because its port is
 * part of the callback URL. Each query it receives is parsed: a refused one gets status 400 and
 * leaves the listener open, while an accepted one gets a page, closes the listener and then
 * reaches `onTicket` or `onError`. If `isCurrent` says that a newer sign-in exists, the page says
 * so and neither callback runs.
 */
import { type AuthLoginError, parseAuthLoginError } from '../../shared/auth-error';
import { formatAuthLoginError } from '../../shared/auth-login-error-message';
import { authReturnPage } from './auth-return-page';
import { CALLBACK_HOST, startLoopbackListener } from './loopback-listener';
import { createRandomToken } from './pkce';

const CALLBACK_PATH_PREFIX = '/auth/callback';
/**
 * Ten minutes, used when the caller passes no limit or `undefined`.
 */
const LISTEN_TIMEOUT_MS = 600_000;

export interface OAuthLoopbackCallbacks {
  /** Returns whether this is still the latest sign-in. */
  isCurrent: () => boolean;
  onTicket: (ticket: string) => void;
  onError: (error: AuthLoginError) => void;
  onTimeout: () => void;
}

export interface OAuthLoopbackServer {
  callbackUrl: string;
  close(): void;
}

type SignInCallbackResult =
  | { kind: 'refused'; reason: string }
  | { kind: 'ticket'; ticket: string }
  | { kind: 'error'; error: AuthLoginError };

/** Reads the result of a sign-in, which must be exactly one ticket or exactly one error. */
export function parseSignInCallback(query: URLSearchParams): SignInCallbackResult {
  const tickets = query.getAll('ticket');
  const errorCodes = query.getAll('auth_error');
  const providers = query.getAll('provider');
  const hasTicket = tickets.length > 0;
  const hasError = errorCodes.length > 0;
  // Equal flags mean neither or both are present. `?ticket=` still counts as having a ticket,
  // because `getAll` returns `['']`; the empty value is refused below.
  if (hasTicket === hasError) {
    return { kind: 'refused', reason: 'Missing or invalid callback result' };
  }
  if (hasTicket) {
    const [ticket] = tickets;
    const isValid = ticket && tickets.length === 1 && providers.length === 0;
    return isValid
      ? { kind: 'ticket', ticket }
      : { kind: 'refused', reason: 'Missing or invalid ticket' };
  }
  // The provider is optional for an error, but a repeated one is refused. With a ticket, even one
  // provider is refused.
  const isSingleError = errorCodes.length === 1 && providers.length <= 1;
  const error = isSingleError
    ? parseAuthLoginError({ code: errorCodes[0], provider: providers[0] })
    : null;
  return error
    ? { kind: 'error', error }
    : { kind: 'refused', reason: 'Missing or invalid authentication error' };
}

const SUPERSEDED = {
  title: 'A newer sign-in was started',
  message: 'This page is from an earlier sign-in attempt. Return to Vostrel to continue.',
};

/**
 * The keys are the reasons that the listener passes to `createErrorResponse`, so they must match
 * its names.
 */
const REFUSALS = {
  method: { status: 405, body: 'Method not allowed' },
  address: { status: 400, body: 'Invalid request URL' },
  path: { status: 404, body: 'Not found' },
};

/** Starts a server that receives the result of one sign-in in the system browser. */
export async function startOAuthLoopbackServer(
  { isCurrent, onTicket, onError, onTimeout }: OAuthLoopbackCallbacks,
  timeoutMs = LISTEN_TIMEOUT_MS,
): Promise<OAuthLoopbackServer> {
  // The default 32 random bytes become 43 base64url characters, so the path differs for each
  // sign-in.
  const path = `${CALLBACK_PATH_PREFIX}/${createRandomToken()}`;
  const listener = await startLoopbackListener({
    path,
    timeoutMs,
    onTimeout,
    createErrorResponse: (reason) => REFUSALS[reason],
    createResponse(query) {
      const result = parseSignInCallback(query);
      // Has no `after` step, so the listener stays open and a correct callback can still follow.
      if (result.kind === 'refused') return { status: 400, body: result.reason };
      if (!isCurrent()) {
        console.info(`[auth-loopback] ignoring ${result.kind} for a superseded login`);
        return { status: 200, body: authReturnPage(SUPERSEDED), after: () => listener.close() };
      }
      // TypeScript narrows `result` through this constant, both for the page and inside `after`.
      const isTicket = result.kind === 'ticket';
      return {
        status: 200,
        body: authReturnPage(
          isTicket
            ? {
                title: 'Sign-in complete',
                message: 'Return to Vostrel to continue.',
                autoOpen: true,
              }
            : { title: 'Sign-in incomplete', message: formatAuthLoginError(result.error) },
        ),
        // Closes before reporting, so that one sign-in doesn't go on accepting results while the
        // caller handles the first.
        after() {
          listener.close();
          if (isTicket) onTicket(result.ticket);
          else onError(result.error);
        },
      };
    },
  });
  const { port, close } = listener;
  return { callbackUrl: `http://${CALLBACK_HOST}:${port}${path}`, close };
}

/*
 * Runs one browser sign-in: it starts a loopback listener, opens Google's consent page with a PKCE
 * challenge and a random state, and waits for the callback. The callback's code is exchanged and
 * the account saved before the browser gets its reply. One abort controller ties the attempt
 * together: a timeout, a bad callback, a closed browser connection or a failed exchange aborts it,
 * and the abort reason becomes the error that the caller receives.
 */
import { withAbortSignal } from '../../../base/common/deadline';
import { getErrorMessage } from '../../../base/common/message-of';
import type { Environment } from '../../../base/common/setting-names';
import { authReturnPage } from '../sign-in/auth-return-page';
import {
  CALLBACK_HOST,
  type LoopbackReply,
  startLoopbackListener,
} from '../sign-in/loopback-listener';
import { createRandomToken, pkceChallenge } from '../sign-in/pkce';
import {
  completeGoogleDriveOAuth,
  type GoogleSignIn,
  safeGoogleDriveOAuthCode,
} from './complete-google-drive-oauth';
import { GoogleDriveConnectPhaseError, logGoogleDriveConnectPhase } from './connect-phases';
import { GOOGLE_DRIVE_SCOPE, type GoogleOAuthClient, getGoogleUrls } from './google-services';

const CALLBACK_PATH = '/oauth/google-drive/callback';
/**
 * Five minutes, for the whole attempt including the time the user spends on the consent page.
 */
const TIMEOUT_MS = 300_000;
const VERIFIER_BYTES = 48;
const STATE_BYTES = 24;

export interface GoogleSignInOptions {
  client: GoogleOAuthClient;
  env: Environment;
  openUrl: (url: string) => Promise<void>;
  /** Saves the connected account. The page in the browser reports success only after that. */
  onCredentialReady: (signIn: GoogleSignIn) => Promise<void>;
  timeoutMs?: number;
}

function callbackFailure(reason: string, safeReason: string, details = {}): Error {
  logGoogleDriveConnectPhase('callback_receipt', 'failure', { reason, ...details });
  return new GoogleDriveConnectPhaseError('callback_receipt', { safeReason });
}

/** Returns the authorization code from the browser's callback, or an error that says why there is none. */
function readCallback(query: URLSearchParams, state: string): string | Error {
  // The state is compared before anything else is read, so an error or code from another attempt
  // is not used. This returns a plain `Error`, not a phase error, which makes the page show
  // `FOREIGN_CALLBACK`.
  if (query.get('state') !== state) {
    logGoogleDriveConnectPhase('callback_receipt', 'failure', { reason: 'state_mismatch' });
    return new Error('Google OAuth state mismatch');
  }
  const error = query.get('error');
  if (error) {
    const errorCode = safeGoogleDriveOAuthCode(error);
    const said = errorCode ? `${errorCode}.` : 'an OAuth callback error.';
    return callbackFailure('oauth_error', `Google returned ${said}`, { errorCode });
  }
  const code = query.get('code');
  if (!code) {
    const reason = 'Google did not return an authorization code.';
    return callbackFailure('missing_authorization_code', reason);
  }
  logGoogleDriveConnectPhase('callback_receipt', 'success', { authorizationCodePresent: true });
  return code;
}

const failurePage = (status: number, message: string): LoopbackReply => ({
  status,
  body: authReturnPage({ title: 'Google Drive was not connected', message }),
});

const FOREIGN_CALLBACK =
  'The authorization response did not match this connection attempt. Return to Vostrel and try again.';
const UNKNOWN_FAILURE = 'Google Drive connection failed. Return to Vostrel and try again.';

const isPhaseError = (error: unknown) => error instanceof GoogleDriveConnectPhaseError;

/**
 * Connects a Google account through the system browser. Fails if the sign-in is rejected or takes too long, or if the
 * browser disconnects early.
 */
export async function runGoogleDriveOAuth({
  client,
  env,
  openUrl,
  onCredentialReady,
  timeoutMs = TIMEOUT_MS,
}: GoogleSignInOptions): Promise<GoogleSignIn> {
  const codeVerifier = createRandomToken(VERIFIER_BYTES);
  const state = createRandomToken(STATE_BYTES);
  const attempt = new AbortController();
  const { signal } = attempt;
  let succeed: (signIn: GoogleSignIn) => void = () => {};
  // Settles once: `complete` resolves it, and an abort rejects it with the abort reason. Whichever
  // comes second has no effect.
  const outcome = new Promise<GoogleSignIn>((resolve, reject) => {
    succeed = resolve;
    signal.addEventListener('abort', () => reject(signal.reason));
  });
  // The attempt can fail while `openUrl` is still pending, before anything awaits `outcome`. This
  // handler keeps that from being an unhandled rejection; the `await` below still receives the
  // error.
  outcome.catch(() => {});
  let isCompleting = false;

  const complete = async (code: string): Promise<LoopbackReply | null> => {
    try {
      // `redirectUri` is assigned further down, once the listener's port is known. A callback gets
      // here only with the right state, which leaves this function after that assignment.
      const authorization = { client, env, code, codeVerifier, redirectUri, signal };
      const signIn = await withAbortSignal(async () => {
        const completed = await completeGoogleDriveOAuth(authorization);
        // If the attempt ended during the exchange, the account must not be saved, because the
        // caller has already been told that it failed.
        signal.throwIfAborted();
        await onCredentialReady(completed);
        return completed;
      }, signal);
      succeed(signIn);
      const title = 'Google Drive is connected';
      const message = 'Return to Vostrel to continue.';
      return { status: 200, body: authReturnPage({ title, message, autoOpen: true }) };
    } catch (error) {
      // Must be read before the `abort` below, which would make it true every time. An attempt
      // that had already ended gives 504, a failure of the exchange or the saving gives 500.
      // Aborting again keeps the first reason.
      const isLate = signal.aborted;
      attempt.abort(error);
      return failurePage(
        isLate ? 504 : 500,
        isPhaseError(error) ? getErrorMessage(error) : UNKNOWN_FAILURE,
      );
    }
  };

  const listener = await startLoopbackListener({
    path: CALLBACK_PATH,
    timeoutMs,
    onTimeout: () =>
      attempt.abort(callbackFailure('timeout', 'The Google Drive connection timed out.')),
    createErrorResponse: () => ({ status: 404, body: 'Not found' }),
    async createResponse(query, connectionClosed) {
      // Rejects repeated requests from the browser, because the code can be exchanged only once.
      if (isCompleting) return failurePage(400, FOREIGN_CALLBACK);
      const code = readCallback(query, state);
      if (code instanceof Error) {
        attempt.abort(code);
        return failurePage(400, isPhaseError(code) ? code.message : FOREIGN_CALLBACK);
      }
      // Set only after a valid code has been read, and before the first `await`, so a second
      // request cannot start another exchange.
      isCompleting = true;
      connectionClosed.addEventListener('abort', () => {
        // The connection also closes after a normal reply. By then `isCompleting` is false again,
        // so that close is not reported as a failure.
        if (!isCompleting) return;
        const reason = 'The browser callback window was closed before the connection completed.';
        attempt.abort(callbackFailure('request_closed', reason));
      });
      const reply = await complete(code);
      isCompleting = false;
      return reply;
    },
  });
  const redirectUri = `http://${CALLBACK_HOST}:${listener.port}${CALLBACK_PATH}`;
  try {
    const query = new URLSearchParams({
      client_id: client.clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: GOOGLE_DRIVE_SCOPE,
      access_type: 'offline',
      prompt: 'consent',
      code_challenge: pkceChallenge(codeVerifier),
      code_challenge_method: 'S256',
      state,
    });
    await openUrl(`${getGoogleUrls(env).signIn}?${query}`);
    // The `await` matters: without it, `finally` would close the listener before the browser could
    // call back.
    return await outcome;
  } finally {
    listener.close();
  }
}

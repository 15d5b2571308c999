/*
 * Turns the authorization code from a browser sign-in into a credential for the store. The code is
 * exchanged for tokens, both tokens are checked, and the access token is then used to look up the
 * Google account. A failure in these steps is logged and thrown as a
 * `GoogleDriveConnectPhaseError` that names the phase, and the caller's abort signal covers both
 * requests. Nothing is saved here. Revoking a token is separate: it has its own time limit and
 * reports no phase.
 */
import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull, hasText } from '../../../base/common/non-empty-text';
import type { Environment } from '../../../base/common/setting-names';
import type { GoogleDriveConnectPhase } from '../../shared/channels/google-drive';
import {
  GoogleDriveConnectPhaseError,
  getErrorClassName,
  logGoogleDriveConnectPhase,
} from './connect-phases';
import type { GoogleDriveCredential } from './google-drive-credential-store';
import { GOOGLE_DRIVE_SCOPE, type GoogleOAuthClient, getGoogleUrls } from './google-services';

/**
 * Limits the revocation request, which gets no abort signal from its caller.
 */
const REVOCATION_TIMEOUT_MS = 10_000;
const LONGEST_CODE = 80;
/**
 * The fields that `fetchDriveAccount` reads. A field that is missing from this list would arrive
 * there as empty text.
 */
const ACCOUNT_FIELDS = 'user(permissionId,emailAddress,displayName,photoLink)';

/**
 * The short-lived access token stays beside the credential, because `credential` holds what is
 * stored and has no place for it.
 */
export interface GoogleSignIn {
  accessToken: string;
  /** When the token expires, in milliseconds since the epoch. */
  expiresAt: number;
  credential: GoogleDriveCredential;
}

/** The authorization code from the browser, and the other data that is needed to exchange it for tokens. */
export interface GoogleAuthorization {
  client: GoogleOAuthClient;
  env: Environment;
  code: string;
  codeVerifier: string;
  redirectUri: string;
  signal: AbortSignal;
}

/** Returns an error code from Google in a form that is safe to log and to show, or null if there is none. */
export function safeGoogleDriveOAuthCode(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  // Trims first, so that blank text ends as null. For example, ' invalid grant! ' becomes
  // 'invalid_grant_'.
  return (
    value
      .trim()
      .replace(/[^\w.-]/g, '_')
      .slice(0, LONGEST_CODE) || null
  );
}

/**
 * A lifetime of 3599 gives a time 3,599,000 ms from now. A missing, unreadable or negative
 * lifetime counts as 0, so the token is treated as already expired.
 */
export const getExpiryTime = (lifetimeSeconds: unknown): number =>
  Date.now() + Math.max(0, Number(lifetimeSeconds) || 0) * 1000;

/**
 * Ends a phase with an error. `details` goes to the log, while the error gets only `safeReason`,
 * the status code and the cause. The return type `never` lets callers write `return fail(...)`
 * without widening their own result type.
 */
function fail(
  phase: GoogleDriveConnectPhase,
  safeReason: string,
  details: { statusCode?: number } & Record<string, unknown>,
  cause?: unknown,
): never {
  logGoogleDriveConnectPhase(phase, 'failure', details);
  const { statusCode } = details;
  throw new GoogleDriveConnectPhaseError(phase, { safeReason, statusCode, cause });
}

/**
 * Sends a request to Google and reads the JSON response. If either fails, the error says in which phase of connecting
 * to Google Drive it happened.
 */
async function requestJson(
  phase: GoogleDriveConnectPhase,
  url: string,
  request: RequestInit,
  messages: { requestFailed: string; unreadableResponse: string },
): Promise<{ statusCode: number; isOk: boolean; body: unknown }> {
  // Declared outside the `try`, so that a failed connection and an unreadable body are caught
  // separately and get different messages.
  let response: Response;
  try {
    response = await fetch(url, request);
  } catch (error) {
    // An abort through the caller's signal also ends up here, because `fetch` rejects in that case
    // too.
    const details = { reason: 'request_failed', errorName: getErrorClassName(error) };
    return fail(phase, messages.requestFailed, details, error);
  }
  // `fetch` doesn't reject on an HTTP error status, so the status is handed to the caller to
  // judge.
  const { status: statusCode, ok: isOk } = response;
  try {
    return { statusCode, isOk, body: await response.json() };
  } catch (error) {
    // If Google refuses this request, the caller only needs the status code, so the response needn't be JSON.
    if (!isOk && phase === 'drive_about_lookup') return { statusCode, isOk, body: null };
    const details = { reason: 'invalid_json', statusCode, errorName: getErrorClassName(error) };
    return fail(phase, messages.unreadableResponse, details, error);
  }
}

/**
 * Returns Google's answer without requiring any token in it. `completeGoogleDriveOAuth` makes that
 * check, so a missing refresh token is reported under its own phase.
 */
async function exchangeCodeForToken(authorization: GoogleAuthorization) {
  // OAuth requires `redirectUri` and `codeVerifier` to belong to the same authorization request
  // that produced the code. Otherwise, Google refuses the exchange.
  const { client, env, code, codeVerifier, redirectUri, signal } = authorization;
  const { statusCode, isOk, body } = await requestJson(
    'token_exchange',
    getGoogleUrls(env).token,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({
        client_id: client.clientId,
        code,
        code_verifier: codeVerifier,
        grant_type: 'authorization_code',
        redirect_uri: redirectUri,
        client_secret: client.clientSecret,
      }),
      signal,
    },
    {
      requestFailed: 'The token request could not be completed.',
      unreadableResponse: 'Google returned an unreadable token response.',
    },
  );
  // With any other kind of body, the fields below read as undefined instead of throwing.
  const result = isRecord(body) ? body : {};
  // An `error` field counts as a refusal even if the status reports success.
  if (!isOk || result.error) {
    const errorCode = safeGoogleDriveOAuthCode(result.error);
    const description = getTextOrNull(result.error_description);
    // With the code 'invalid_grant' and the description 'Bad Request', the reason is 'Google
    // returned invalid_grant: Bad Request'. Without a description it is 'Google returned
    // invalid_grant.', and with neither it is the general sentence below.
    const summary = `Google returned ${errorCode ?? 'an OAuth error'}`;
    const reason =
      (description && `${summary}: ${description}`) ||
      (errorCode ? `${summary}.` : 'Google rejected the token request.');
    // Parsed so that the log gets the host and path, but just the presence of a port.
    const redirect = new URL(redirectUri);
    return fail('token_exchange', reason, {
      reason: 'oauth_error',
      statusCode,
      errorCode,
      errorDescription: description,
      requestContext: {
        clientType: 'desktop',
        redirectHost: redirect.hostname,
        redirectPath: redirect.pathname,
        redirectPortPresent: redirect.port !== '',
        pkcePresent: codeVerifier !== '',
        codePresent: code !== '',
        clientSecretPresent: client.clientSecret !== '',
      },
    });
  }
  // Success here means that Google accepted the code. The tokens may still be missing, which the
  // log shows as flags.
  logGoogleDriveConnectPhase('token_exchange', 'success', {
    statusCode,
    accessCredentialPresent: hasText(result.access_token),
    refreshCredentialPresent: hasText(result.refresh_token),
    expiresInPresent: typeof result.expires_in === 'number',
  });
  return result;
}

/**
 * Fetches the Google account that a token belongs to. Accounts are identified by Google's ID, because the email address
 * can change.
 */
async function fetchDriveAccount(accessToken: string, env: Environment, signal: AbortSignal) {
  // `requestJson` compares against this same value to accept a refusal that isn't JSON.
  const phase = 'drive_about_lookup';
  const { statusCode, isOk, body } = await requestJson(
    phase,
    `${getGoogleUrls(env).drive}/about?${new URLSearchParams({ fields: ACCOUNT_FIELDS })}`,
    { headers: { Authorization: `Bearer ${accessToken}` }, signal },
    {
      requestFailed: 'The Drive account request could not be completed.',
      unreadableResponse: 'Google returned an unreadable Drive account response.',
    },
  );
  // `body` can be null here, so the status must be checked before the body is used.
  if (!isOk) {
    const hint = 'Confirm the Google Drive API is enabled for this OAuth project.';
    return fail(phase, hint, { reason: 'http_error', statusCode });
  }
  // Without a user record, the fields below become empty text. Only the account ID is required.
  const user = isRecord(body) && isRecord(body.user) ? body.user : {};
  const account = {
    googleAccountId: getTextOrNull(user.permissionId) ?? '',
    googleAccountEmail: getTextOrNull(user.emailAddress) ?? '',
    displayName: getTextOrNull(user.displayName) ?? '',
    avatarUrl: getTextOrNull(user.photoLink) ?? '',
  };
  const logDetails = {
    statusCode,
    emailPresent: account.googleAccountEmail !== '',
    displayNamePresent: account.displayName !== '',
  };
  if (!account.googleAccountId) {
    const reason = 'Google did not return a Drive account identifier.';
    return fail(phase, reason, { reason: 'missing_account_id', ...logDetails });
  }
  logGoogleDriveConnectPhase(phase, 'success', { accountIdPresent: true, ...logDetails });
  return account;
}

/** Exchanges the authorization code for tokens, and returns a connection that is ready to be saved. */
export async function completeGoogleDriveOAuth(
  authorization: GoogleAuthorization,
): Promise<GoogleSignIn> {
  const tokens = await exchangeCodeForToken(authorization);
  const accessToken = getTextOrNull(tokens.access_token);
  const refreshToken = getTextOrNull(tokens.refresh_token);
  // The access token expires, so a connection without a refresh token couldn't be used for long.
  if (!accessToken || !refreshToken) {
    return fail('refresh_token_validation', 'Reconnect Google Drive and approve offline access.', {
      accessCredentialPresent: accessToken !== null,
      refreshCredentialPresent: refreshToken !== null,
    });
  }
  // Scopes arrive as one text separated by spaces. Splitting an empty text gives one empty entry,
  // which the filter removes so that the fallback below applies.
  const scopes = (getTextOrNull(tokens.scope) ?? '').split(/\s+/).filter(Boolean);
  const grantedScopes = scopes.length > 0 ? scopes : [GOOGLE_DRIVE_SCOPE];
  logGoogleDriveConnectPhase('refresh_token_validation', 'success', {
    accessCredentialPresent: true,
    refreshCredentialPresent: true,
    grantedScopeCount: grantedScopes.length,
  });
  const { env, signal } = authorization;
  // Comes after the token check, so no account is looked up for a sign-in that can't be kept.
  const account = await fetchDriveAccount(accessToken, env, signal);
  // For an account that is already stored, `saveCredential` keeps the earlier `connectedAt`
  // instead of this one.
  const now = new Date().toISOString();
  return {
    accessToken,
    expiresAt: getExpiryTime(tokens.expires_in),
    credential: { ...account, grantedScopes, connectedAt: now, updatedAt: now, refreshToken },
  };
}

/** Revokes a refresh token. Returns whether Google confirmed this. */
export async function revokeGoogleDriveToken(
  refreshToken: string,
  env: Environment,
): Promise<boolean> {
  // Without a token there is nothing to revoke, so no request is sent.
  if (!refreshToken) return false;
  const query = new URLSearchParams({ token: refreshToken });
  // A network failure or the timeout rejects the promise instead of returning false, so callers
  // have to handle both outcomes.
  const response = await fetch(`${getGoogleUrls(env).revoke}?${query}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    signal: AbortSignal.timeout(REVOCATION_TIMEOUT_MS),
  });
  return response.ok;
}

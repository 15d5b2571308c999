/*
 * Implements the two ends of an OpenRouter sign-in with PKCE. First a local callback server
 * starts, because its address goes into the authorize URL. The browser then brings back a code,
 * which is exchanged for an API key together with the verifier behind the URL's challenge. Nothing
 * is stored here, so the caller has to keep the path token and the verifier for the whole sign-in.
 */
import { isRecord } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import {
  type CallbackServer,
  startAuthorizationCallbackServer,
} from '../sign-in/authorization-callback';

/**
 * Goes into both the authorize URL and the exchange, which must name the same method. With S256
 * the challenge is the SHA-256 hash of the verifier.
 */
const OPENROUTER_OAUTH_CODE_CHALLENGE_METHOD = 'S256';
/** The name of the new API key in the user's OpenRouter account. */
const OPENROUTER_OAUTH_DEFAULT_KEY_LABEL = 'Vostrel';
const OPENROUTER_OAUTH_TIMEOUT_MS = 600_000;
const EXCHANGE_TIMEOUT_MS = 30_000;

/**
 * Starts the server that receives OpenRouter's callback. OpenRouter doesn't return a `state` parameter, so an
 * unguessable path takes its place.
 */
export const startOpenRouterOAuthCallbackServer = (
  callbackPathToken: string,
): Promise<CallbackServer> =>
  startAuthorizationCallbackServer({
    signIn: 'OpenRouter OAuth',
    service: 'OpenRouter',
    refusal: 'OpenRouter connection failed.',
    path: `/oauth/openrouter/callback/${callbackPathToken}`,
    timeoutMs: OPENROUTER_OAUTH_TIMEOUT_MS,
  });

export const buildOpenRouterAuthorizeUrl = (
  site: string,
  callbackUrl: string,
  challenge: string,
): string =>
  `${site}/auth?${new URLSearchParams({
    callback_url: callbackUrl,
    code_challenge: challenge,
    code_challenge_method: OPENROUTER_OAUTH_CODE_CHALLENGE_METHOD,
    key_label: OPENROUTER_OAUTH_DEFAULT_KEY_LABEL,
  })}`;

/** Exchanges an authorization code for an API key. */
export async function exchangeOpenRouterCode(
  site: string,
  code: string,
  verifier: string,
): Promise<string> {
  const response = await fetch(`${site}/api/v1/auth/keys`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      code,
      code_verifier: verifier,
      code_challenge_method: OPENROUTER_OAUTH_CODE_CHALLENGE_METHOD,
    }),
    signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS),
  }).catch((cause) => {
    // Reached only if no response arrives, including after the 30-second timeout. HTTP error
    // statuses are handled below.
    throw new Error('OpenRouter cannot be reached. Check your connection and try again.', {
      cause,
    });
  });
  const exchange = 'OpenRouter OAuth key exchange';
  const { status } = response;
  const body: unknown = await response.json().catch(() => {
    throw new Error(`${exchange} returned an unreadable response (${status}).`);
  });
  // Valid JSON that isn't an object, such as a list or null, counts as an empty answer, so the
  // checks below can read its fields.
  const answer = isRecord(body) ? body : {};
  if (!response.ok) {
    // The first field with text wins, so a 403 with the message "Bad code" ends in "failed (403):
    // Bad code".
    const detail = [answer.error, answer.message, answer.detail].find(hasText)?.trim();
    throw new Error(`${exchange} failed (${status})${detail ? `: ${detail}` : '.'}`);
  }
  if (!hasText(answer.key)) throw new Error(`${exchange} did not return an API key.`);
  return answer.key.trim();
}

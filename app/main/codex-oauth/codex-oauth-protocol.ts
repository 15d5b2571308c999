/*
 * Implements the protocol side of signing in to ChatGPT with OAuth and PKCE. The callback server
 * waits for the browser to return with a code, the authorize URL sends the user to sign in, and
 * the exchange turns the code into a credential. The state, redirect URI and PKCE pair are passed
 * in, so the caller must use matching values across these steps.
 */
import type { CodexOAuthCredential } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import {
  extractCodexAccountId,
  extractCodexPlanType,
  readCodexTokens,
} from 'vostrel-sidecar-runtime/services/codex-oauth-tokens';
import { CODEX_PAID_PLAN_REQUIRED } from '../../shared/user-messages';
import {
  type CallbackServer,
  startAuthorizationCallbackServer,
} from '../sign-in/authorization-callback';

/** The default port for the sign-in's callback. OpenAI accepts only ports that are registered for the client ID. */
export const CODEX_OAUTH_PORT = 1455;
const CODEX_OAUTH_REDIRECT_PATH = '/auth/callback';
/**
 * `offline_access` requests a refresh token, which becomes part of the stored credential.
 */
const CODEX_OAUTH_SCOPE = 'openid profile email offline_access';
/**
 * Gives the user five minutes to finish signing in.
 */
const CODEX_OAUTH_TIMEOUT_MS = 300_000;
const EXCHANGE_TIMEOUT_MS = 30_000;

export interface CodexOAuthClient {
  issuer: string;
  clientId: string;
}

/**
 * Ignores case, so "Free" counts too. An unknown plan (null) is not treated as free and therefore
 * passes the check in `exchangeCodexCode`.
 */
export const isFreePlan = (planType: string | null): boolean => planType?.toLowerCase() === 'free';

export const startCodexOAuthCallbackServer = (
  expectedState: string,
  port: number,
): Promise<CallbackServer> =>
  startAuthorizationCallbackServer({
    signIn: 'Codex OAuth',
    service: 'ChatGPT',
    refusal: 'Sign-in failed.',
    path: CODEX_OAUTH_REDIRECT_PATH,
    registeredPort: port,
    timeoutMs: CODEX_OAUTH_TIMEOUT_MS,
    expectedState,
  });

/**
 * `challenge` must be the S256 hash of the verifier that is later given to `exchangeCodexCode`,
 * and `redirectUri` must be the same in both calls, or the token endpoint refuses the code.
 */
export const buildCodexAuthorizeUrl = (
  { issuer, clientId }: CodexOAuthClient,
  redirectUri: string,
  challenge: string,
  state: string,
): string =>
  `${issuer}/oauth/authorize?${new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: CODEX_OAUTH_SCOPE,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    id_token_add_organizations: 'true',
    codex_cli_simplified_flow: 'true',
    state,
    originator: 'vostrel',
  })}`;

/** Exchanges an authorization code for a credential. Fails for accounts with a free plan, which agents can't use. */
export async function exchangeCodexCode(
  { issuer, clientId }: CodexOAuthClient,
  code: string,
  redirectUri: string,
  verifier: string,
): Promise<CodexOAuthCredential> {
  const response = await fetch(`${issuer}/oauth/token`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      client_id: clientId,
      code_verifier: verifier,
    }),
    signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS),
  }).catch((cause) => {
    // Reached when there is no response, including after the 30-second timeout. HTTP error
    // statuses don't reject `fetch` and are handled below.
    throw new Error('ChatGPT cannot be reached. Check your connection and try again.', { cause });
  });
  if (!response.ok) {
    throw new Error(`Codex OAuth token exchange failed (${response.status})`);
  }
  // A body that can't be read as JSON is passed on as null instead of raising a parse error here.
  const tokens = readCodexTokens(await response.json().catch(() => null), Date.now());
  if (!tokens) throw new Error('Codex OAuth token response was incomplete');
  const { access, refresh, expires, idToken } = tokens;
  const accountId = extractCodexAccountId(idToken, access);
  if (!accountId) throw new Error('Codex OAuth token did not include an account id');
  // Checked before the credential is returned, so a caller never receives one for an account known
  // to be on the free plan.
  if (isFreePlan(extractCodexPlanType(access, idToken))) throw new Error(CODEX_PAID_PLAN_REQUIRED);
  return { type: 'oauth', access, refresh, expires, accountId };
}

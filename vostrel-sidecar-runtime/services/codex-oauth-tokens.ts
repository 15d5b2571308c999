import { isRecord } from '../../base/common/is-record';
import { hasText } from '../../base/common/non-empty-text';
import { readTokenClaims } from '../../base/common/token-claims';

type Token = string | null | undefined;
type Claims = Record<string, unknown>;

/** The token claim that contains information about the ChatGPT account. */
const ACCOUNT_CLAIM = 'https://api.openai.com/auth';

function accountClaims(claims: Claims): Claims {
  const accountClaim = claims[ACCOUNT_CLAIM];
  return isRecord(accountClaim) ? accountClaim : {};
}

function firstText(tokens: Token[], candidates: (claims: Claims) => unknown[]): string | null {
  return (
    tokens
      .flatMap((token) => candidates(readTokenClaims(token)))
      .find(hasText)
      ?.trim() ?? null
  );
}

/** Returns the ChatGPT plan, such as "free" or "plus", from the first token that contains it. */
export const extractCodexPlanType = (...tokens: Token[]): string | null =>
  firstText(tokens, (claims) => [accountClaims(claims).chatgpt_plan_type]);

export const extractCodexAccountId = (...tokens: Token[]): string | null =>
  firstText(tokens, (claims) => {
    const [organization] = Array.isArray(claims.organizations) ? claims.organizations : [];
    return [
      accountClaims(claims).chatgpt_account_id,
      claims.chatgpt_account_id,
      isRecord(organization) && organization.id,
    ];
  });

export interface CodexTokens {
  access: string;
  refresh: string;
  /** When the access token expires, in milliseconds since the epoch. */
  expires: number;
  idToken: string | null;
}

/**
 * Reads the tokens from the response to a sign-in or renewal. Returns null if it is incomplete. If it contains no new
 * refresh token, `previousRefreshToken` is used.
 */
export function readCodexTokens(
  response: unknown,
  nowMs: number,
  previousRefreshToken = '',
): CodexTokens | null {
  if (!isRecord(response)) return null;
  const { access_token: access, id_token: idToken, expires_in: lifetime } = response;
  const refresh = hasText(response.refresh_token)
    ? response.refresh_token.trim()
    : previousRefreshToken;
  const seconds = hasText(lifetime) ? Number(lifetime) : lifetime;
  if (!hasText(access) || !refresh) return null;
  if (typeof seconds !== 'number' || !Number.isFinite(seconds) || seconds <= 0) return null;
  return {
    access: access.trim(),
    refresh,
    expires: nowMs + seconds * 1000,
    idToken: hasText(idToken) ? idToken : null,
  };
}

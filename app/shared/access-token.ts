import { nonEmptyText } from '../../base/common/non-empty-text';
import { readTokenClaims } from '../../base/common/token-claims';

/** The account that the token speaks for; null counts as no account. */
export const resolveAccountId = (token: string | null | undefined): string | null =>
  nonEmptyText(readTokenClaims(token).sub);

/** Equal for two tokens of one account at one issuer. */
export function tokenIdentity(token: string | null | undefined): string | null {
  const claims = readTokenClaims(token);
  if (typeof claims.sub !== 'string') return null;
  return JSON.stringify([typeof claims.iss === 'string' ? claims.iss : '', claims.sub]);
}

/** Milliseconds since the epoch. */
export function decodeJwtExpiryMs(token: string | null | undefined): number | null {
  const expiry = readTokenClaims(token).exp;
  return typeof expiry === 'number' && Number.isFinite(expiry) ? expiry * 1000 : null;
}

export function isAccessTokenFresh(
  token: string | null | undefined,
  skewMs: number,
  nowMs: number,
): token is string {
  const expiry = decodeJwtExpiryMs(token);
  return expiry !== null && expiry > nowMs + skewMs;
}

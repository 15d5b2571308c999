import { getTextOrNull } from '../../base/common/non-empty-text';
import { readTokenClaims } from '../../base/common/token-claims';

/** Returns the id of the account that the token belongs to, or null if there is none. */
export const resolveAccountId = (token: string | null | undefined): string | null =>
  getTextOrNull(readTokenClaims(token).sub);

/** Returns a text that identifies the token's issuer and account. It stays the same when the token is renewed. */
export function tokenIdentity(token: string | null | undefined): string | null {
  const claims = readTokenClaims(token);
  if (typeof claims.sub !== 'string') return null;
  return JSON.stringify([typeof claims.iss === 'string' ? claims.iss : '', claims.sub]);
}

/** Returns when the token expires, in milliseconds since the epoch. */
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

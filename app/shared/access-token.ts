interface TokenClaims {
  sub?: unknown;
  iss?: unknown;
  exp?: unknown;
}

/** What the token says of itself; its signature is the cloud service's concern. */
function readClaims(token: string | null | undefined): TokenClaims | null {
  const payload = token?.split('.')[1];
  if (!payload) return null;
  try {
    const binary = atob(payload.replaceAll('-', '+').replaceAll('_', '/'));
    const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0));
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return typeof claims === 'object' ? claims : null;
  } catch {
    return null;
  }
}

/** The account that the token speaks for; null counts as no account. */
export function resolveAccountId(token: string | null | undefined): string | null {
  const subject = readClaims(token)?.sub;
  return typeof subject === 'string' ? subject : null;
}

/** Equal for two tokens of one account at one issuer. */
export function tokenIdentity(token: string | null | undefined): string | null {
  const claims = readClaims(token);
  if (typeof claims?.sub !== 'string') return null;
  return JSON.stringify([typeof claims.iss === 'string' ? claims.iss : '', claims.sub]);
}

/** Milliseconds since the epoch. */
export function decodeJwtExpiryMs(token: string | null | undefined): number | null {
  const expiry = readClaims(token)?.exp;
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

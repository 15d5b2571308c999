/** Creates an access token for tests. Its signature is invalid, which the application doesn't check. */
export function createTestAccessToken(
  claims: { sub: string; iss?: string; expiresInSeconds?: number },
  now = Date.now(),
) {
  const { expiresInSeconds = 3600, ...rest } = claims;
  const payload = { ...rest, exp: now / 1000 + expiresInSeconds };
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');
  return `${encode({ alg: 'none' })}.${encode(payload)}.unsigned`;
}

/** Creates an access token for tests. The signature isn't valid, but the application doesn't check it. */
export function createTestAccessToken(
  claims: { sub: string; iss?: string; expiresInSeconds?: number },
  now = Date.now(),
) {
  const { expiresInSeconds = 3600, ...rest } = claims;
  const payload = { ...rest, exp: now / 1000 + expiresInSeconds };
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');
  return `${encode({ alg: 'none' })}.${encode(payload)}.unsigned`;
}

import { createHash, randomBytes } from 'node:crypto';

/** Returns a cryptographically secure random string. */
export const createRandomToken = (bytes = 32): string => randomBytes(bytes).toString('base64url');

/**
 * Returns the PKCE code challenge for a verifier. The verifier later proves that the sign-in was started by this
 * application.
 */
export const pkceChallenge = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url');

import { createHash, randomBytes } from 'node:crypto';

/** Returns a random text that can't be guessed. */
export const createRandomToken = (bytes = 32): string => randomBytes(bytes).toString('base64url');

/**
 * Returns the PKCE code challenge for a verifier. Whoever has the verifier can later prove that they began the sign-in.
 */
export const pkceChallenge = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url');

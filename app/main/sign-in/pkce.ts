import { createHash, randomBytes } from 'node:crypto';

/** A text that nobody can guess. */
export const randomToken = (bytes = 32): string => randomBytes(bytes).toString('base64url');

/** What whoever knows the verifier can prove to whoever was told this. */
export const pkceChallenge = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url');

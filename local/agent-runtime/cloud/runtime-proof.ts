import { createHash, randomBytes } from 'node:crypto';

/** How long the runtime's proof of identity is valid. The desktop requests a new one before it expires. */
const VALID_MS = 3_600_000;

/**
 * The secret with which the desktop proves to the cloud service that its requests belong to this process. This process
 * tells the cloud service only the secret's hash, through its own connection.
 */
export class RuntimeProof {
  /** Distinguishes this process from an earlier one of the same session. */
  readonly processEpoch = crypto.randomUUID();
  readonly value = randomBytes(32).toString('base64url');
  readonly digest = createHash('sha256').update(this.value).digest('hex');

  expiresAt(now = Date.now()): string {
    return new Date(now + VALID_MS).toISOString();
  }
}

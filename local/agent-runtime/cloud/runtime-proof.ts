import { createHash, randomBytes } from 'node:crypto';

/** The desktop renews its copy before this is over. */
const VALID_MS = 3_600_000;

/**
 * With the proof the desktop shows the service that it speaks for this very process. The service
 * learns only the digest, over the runtime's own link.
 */
export class RuntimeProof {
  /** Tells this process from an earlier one of the same session. */
  readonly processEpoch = crypto.randomUUID();
  readonly value = randomBytes(32).toString('base64url');
  readonly digest = createHash('sha256').update(this.value).digest('hex');

  expiresAt(now = Date.now()): string {
    return new Date(now + VALID_MS).toISOString();
  }
}

import { createHash, randomBytes } from 'node:crypto';

/** How long the runtime's proof of identity is valid. The desktop requests a new one before it expires. */
const VALID_MS = 3_600_000;

/** A secret that the desktop sends to the cloud service, to prove that it controls this agent runtime. */
export class RuntimeProof {
  readonly processEpoch = crypto.randomUUID();
  readonly value = randomBytes(32).toString('base64url');
  readonly digest = createHash('sha256').update(this.value).digest('hex');

  expiresAt(now = Date.now()): string {
    return new Date(now + VALID_MS).toISOString();
  }
}

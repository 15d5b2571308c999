import { createHmac } from 'node:crypto';
import { isSameSecret } from '../../../base/node/same-secret';
import type { CloudContext } from '../service-module';

const TICKET_LIFETIME_MS = 15 * 60_000;

/**
 * Replaces 127.0.0.1 with localhost in an address. The desktop application intercepts all requests to 127.0.0.1, which
 * would make large uploads slow.
 */
const uploadAddress = (address: string) => address.replace('127.0.0.1', 'localhost');

/** Creates signed addresses for uploads. Each address accepts only one attachment, and only for a limited time. */
export function createUploadAddressSigner({
  now,
  keyFor,
  address,
}: Pick<CloudContext, 'now' | 'keyFor' | 'address'>) {
  const key = keyFor('attachment-uploads');
  const signature = (id: string, expires: number) =>
    createHmac('sha256', key).update(`${id}:${expires}`).digest('base64url');

  return {
    urlFor(id: string): string {
      const expires = now() + TICKET_LIFETIME_MS;
      const query = new URLSearchParams({
        expires: String(expires),
        signature: signature(id, expires),
      });
      return `${uploadAddress(address())}/attachment-uploads/${id}?${query}`;
    },

    isValid: (id: string, expires: number, given: string): boolean =>
      expires > now() && isSameSecret(given, signature(id, expires)),
  };
}

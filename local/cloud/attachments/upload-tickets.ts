import { createHmac } from 'node:crypto';
import { isSameSecret } from '../../../base/node/same-secret';
import type { CloudContext } from '../service-module';

const TICKET_LASTS = 15 * 60_000;

/**
 * The service by its other name, which is another origin: the desktop looks at every request to the
 * first one, and large bodies would be slow on that way.
 */
const uploadAddress = (address: string) => address.replace('127.0.0.1', 'localhost');

/** Signed addresses, each of which takes the bytes of one attachment for a while. */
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
      const expires = now() + TICKET_LASTS;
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

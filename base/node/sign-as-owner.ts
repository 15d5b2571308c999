import { createHmac, hkdfSync } from 'node:crypto';
import { readFile } from 'node:fs/promises';

/**
 * Signs a text with the key of the local cloud service. Only the service's own user can read that key, so the
 * signature proves to the service that the text comes from this user. Another program that receives the signature in
 * the service's place can't use it for any other text.
 */
export async function signAsOwner(keyFile: string, text: string): Promise<string> {
  const key = Buffer.from(await readFile(keyFile, 'utf8'), 'base64url');
  const signingKey = new Uint8Array(hkdfSync('sha256', key, '', 'sign-in', 32));
  return createHmac('sha256', signingKey).update(text).digest('base64url');
}

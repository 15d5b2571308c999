import { createHmac, hkdfSync } from 'node:crypto';
import { readFile } from 'node:fs/promises';

/**
 * Signs a text with the key of the local cloud service. Only the user who runs the service can read that key, so the
 * signature proves that the text comes from that user. If another program intercepts the signature, it can't use it for
 * any other text.
 */
export async function signWithLocalCloudKey(keyFilePath: string, text: string): Promise<string> {
  const key = Buffer.from(await readFile(keyFilePath, 'utf8'), 'base64url');
  const signingKey = new Uint8Array(hkdfSync('sha256', key, '', 'sign-in', 32));
  return createHmac('sha256', signingKey).update(text).digest('base64url');
}

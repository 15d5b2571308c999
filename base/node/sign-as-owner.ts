import { createHmac, hkdfSync } from 'node:crypto';
import { readFile } from 'node:fs/promises';

/**
 * Shows to the local cloud service that these words come from its own user, who alone can read its key.
 * Whoever hears it meanwhile in the service's place learns nothing that would serve him for other words.
 */
export async function signAsOwner(keyFile: string, words: string): Promise<string> {
  const key = Buffer.from(await readFile(keyFile, 'utf8'), 'base64url');
  const own = new Uint8Array(hkdfSync('sha256', key, '', 'sign-in', 32));
  return createHmac('sha256', own).update(words).digest('base64url');
}

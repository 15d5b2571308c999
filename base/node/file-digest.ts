import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/**
 * Returns the SHA-256 hash of a file in hexadecimal digits. Reads the file as a stream, so that it may be larger than
 * the available memory.
 */
export async function getSha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

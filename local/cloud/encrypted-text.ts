import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Encrypts a text with a key of this installation. `recordId` identifies the record to which the text belongs.
 * Decrypting the text requires the same ID.
 */
export function encryptText(key: Uint8Array, recordId: string, text: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(recordId));
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64');
}

/** Decrypts a text. Returns null if the text is damaged, or was encrypted with another key or for another record. */
export function decryptText(
  key: Uint8Array,
  recordId: string,
  encryptedText: string,
): string | null {
  const bytes = Buffer.from(encryptedText, 'base64');
  const headerLength = NONCE_BYTES + TAG_BYTES;
  if (bytes.length < headerLength) return null;
  const nonce = bytes.subarray(0, NONCE_BYTES);
  const tag = bytes.subarray(NONCE_BYTES, headerLength);
  const sealed = bytes.subarray(headerLength);
  const decipher = createDecipheriv(CIPHER, key, nonce);
  decipher.setAAD(Buffer.from(recordId));
  decipher.setAuthTag(tag);
  try {
    return Buffer.concat([decipher.update(sealed), decipher.final()]).toString();
  } catch {
    return null;
  }
}

import { sha256Hex } from '../cloud/attachments/sha256';

/** Throws an error if downloaded bytes differ from the uploaded file, according to their size or SHA-256 hash. */
export async function verifyAttachmentIntegrity(
  bytes: Uint8Array<ArrayBuffer>,
  { size, contentHash }: { size?: number | null; contentHash?: string | null },
): Promise<void> {
  if (typeof size === 'number' && size !== bytes.byteLength) {
    throw new Error('Attachment bytes do not match the recorded file size.');
  }
  if (!contentHash) return;
  const expected = contentHash.trim().toLowerCase();
  if (!/^[0-9a-f]{64}$/.test(expected)) {
    throw new Error('The recorded attachment content hash is invalid.');
  }
  // `crypto.subtle` is only available in secure contexts.
  if (!globalThis.crypto?.subtle) throw new Error('File integrity verification is unavailable.');
  const actual = await sha256Hex(bytes);
  if (actual !== expected) {
    throw new Error('Attachment bytes do not match the recorded content hash.');
  }
}

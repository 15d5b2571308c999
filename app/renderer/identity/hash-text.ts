/**
 * Returns a hash of the text. It must stay the same on all computers and in all versions, because colors depend on it.
 */
export function hashText(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index++) {
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  }
  return Math.abs(hash);
}

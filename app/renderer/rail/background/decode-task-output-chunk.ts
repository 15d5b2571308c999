/** Decodes a chunk of output, given as bytes or in base64. Returns an empty text if it is invalid. */
export function decodeTaskOutputChunk(chunk: string | Uint8Array): string {
  try {
    if (typeof chunk !== 'string') return new TextDecoder().decode(chunk);
    const binary = atob(chunk);
    const bytes = new Uint8Array(binary.length);
    for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
    return new TextDecoder().decode(bytes);
  } catch {
    return '';
  }
}

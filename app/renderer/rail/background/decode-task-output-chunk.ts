/** A chunk as text: base64, or the bytes themselves. What cannot be read is left out. */
export function decodeTaskOutputChunk(chunk: string | Uint8Array): string {
  try {
    if (typeof chunk !== 'string') return new TextDecoder().decode(chunk);
    const binary = atob(chunk);
    const bytes = new Uint8Array(binary.length);
    for (let place = 0; place < binary.length; place++) bytes[place] = binary.charCodeAt(place);
    return new TextDecoder().decode(bytes);
  } catch {
    return '';
  }
}

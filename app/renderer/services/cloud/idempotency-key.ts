/** Creates a random ID. The prefix describes its purpose. */
function newPrefixedId(prefix: string): string {
  const random = globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random()}`;
  return `${prefix}:${random}`;
}

/**
 * Returns a header with a random key. The service carries out requests with the same key only once, even if the browser
 * automatically repeats a request.
 */
export const createIdempotencyHeader = (prefix: string) => ({
  'Idempotency-Key': newPrefixedId(prefix),
});

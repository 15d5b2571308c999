/** Creates a random ID. The prefix describes its purpose. */
function newPrefixedId(prefix: string): string {
  const random = globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random()}`;
  return `${prefix}:${random}`;
}

/**
 * Returns a header with a random key, by which the service recognizes a repeated request and doesn't carry it out
 * twice. Browsers may repeat a request automatically.
 */
export const createIdempotencyHeader = (prefix: string) => ({
  'Idempotency-Key': newPrefixedId(prefix),
});

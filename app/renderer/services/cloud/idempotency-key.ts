/** A random id; its beginning says what it is for. */
function newPrefixedId(prefix: string): string {
  const random = globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random()}`;
  return `${prefix}:${random}`;
}

/** A request that is sent again with the same key, as browsers do by themselves, is carried out once. */
export const withIdempotencyKey = (prefix: string) => ({
  'Idempotency-Key': newPrefixedId(prefix),
});

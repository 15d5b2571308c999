import { randomBytes } from 'node:crypto';

/** Stores values for a limited time. Each gets a random key that can't be guessed. */
export function createExpiringStore<Value>(lifetimeMs: number, now: () => number) {
  const entries = new Map<string, { value: Value; expiresAt: number }>();

  function forgetExpired(): void {
    for (const [key, { expiresAt }] of entries) if (expiresAt <= now()) entries.delete(key);
  }

  function read(key: string): Value | null {
    forgetExpired();
    return entries.get(key)?.value ?? null;
  }

  return {
    add(value: Value): string {
      forgetExpired();
      const key = randomBytes(32).toString('base64url');
      entries.set(key, { value, expiresAt: now() + lifetimeMs });
      return key;
    },
    read,
    /** Returns a value and deletes it. */
    take(key: string): Value | null {
      const value = read(key);
      entries.delete(key);
      return value;
    },
  };
}

export type ExpiringStore<Value> = ReturnType<typeof createExpiringStore<Value>>;

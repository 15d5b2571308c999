import { randomUUID } from 'node:crypto';

const texts = new WeakMap<object, string>();
const PLACEHOLDER = randomUUID();

/**
 * Converts a value that will never change to JSON, and caches the text. `stringifyWithCache` then uses the cached text wherever
 * it finds this value.
 */
export function cacheJson<Value extends object>(value: Value): Value {
  if (!texts.has(value)) texts.set(value, JSON.stringify(value));
  return value;
}

/** Wraps text that is already JSON. `stringifyWithCache` inserts it without parsing it. */
export function wrapJsonText(text: string): object {
  const value = {};
  texts.set(value, text);
  return value;
}

/** Works like `JSON.stringify`, but uses the cached texts of values. */
export function stringifyWithCache(value: unknown): string {
  const written: string[] = [];
  const around = JSON.stringify(value, (_name, member) => {
    const text = typeof member === 'object' && member !== null ? texts.get(member) : undefined;
    if (text === undefined) return member;
    written.push(text);
    return PLACEHOLDER;
  });
  if (written.length === 0) return around;
  return around
    .split(`"${PLACEHOLDER}"`)
    .map((part, index) => part + (written[index] ?? ''))
    .join('');
}

import { randomUUID } from 'node:crypto';

const texts = new WeakMap<object, string>();
const PLACEHOLDER = randomUUID();

/**
 * Converts a value that will never change to JSON, and caches the text. `stringifyWithCache` then uses the cached
 * text wherever it finds this value.
 */
export function withCachedJson<Value extends object>(immutableValue: Value): Value {
  if (!texts.has(immutableValue)) texts.set(immutableValue, JSON.stringify(immutableValue));
  return immutableValue;
}

/** Wraps text that is already JSON. `stringifyWithCache` inserts it without parsing it. */
export function createObjectThatStringifiesTo(jsonText: string): object {
  const value = {};
  texts.set(value, jsonText);
  return value;
}

/** Works like `JSON.stringify`, but uses the cached texts of values. */
export function stringifyWithCache(value: unknown): string {
  const cachedTexts: string[] = [];
  const json = JSON.stringify(value, (_name, member) => {
    const isObject = typeof member === 'object' && member !== null;
    const cachedText = isObject ? texts.get(member) : undefined;
    if (cachedText === undefined) return member;
    cachedTexts.push(cachedText);
    return PLACEHOLDER;
  });
  if (cachedTexts.length === 0) return json;
  const partsBetween = json.split(`"${PLACEHOLDER}"`);
  return partsBetween.map((part, index) => part + (cachedTexts[index] ?? '')).join('');
}

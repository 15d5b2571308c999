import { randomUUID } from 'node:crypto';

const texts = new WeakMap<object, string>();
const PLACE = randomUUID();

/** Writes the JSON of something that never changes: `writeJson` takes it from here, wherever the value goes. */
export function cacheJson<Value extends object>(value: Value): Value {
  if (!texts.has(value)) texts.set(value, JSON.stringify(value));
  return value;
}

/** Stands for JSON that is written already, to be a part of what `writeJson` writes. */
export function wrapJsonText(text: string): object {
  const value = {};
  texts.set(value, text);
  return value;
}

/** `JSON.stringify` that writes nothing again. */
export function stringifyWithCache(value: unknown): string {
  const written: string[] = [];
  const around = JSON.stringify(value, (_name, member) => {
    const text = typeof member === 'object' && member !== null ? texts.get(member) : undefined;
    if (text === undefined) return member;
    written.push(text);
    return PLACE;
  });
  if (written.length === 0) return around;
  return around
    .split(`"${PLACE}"`)
    .map((part, index) => part + (written[index] ?? ''))
    .join('');
}

/// <reference lib="es2024.string" />
/**
 * How values cross between main process and page: as JSON, beside which byte arrays and long texts
 * travel as bytes and missing values as what they are. Both ends use this file.
 */
export type Path = (string | number)[];

export interface PackedValue {
  value: unknown;
  /** Where an `undefined` stood that JSON would turn into null. */
  missing?: Path[];
  /** Where the byte arrays stood, in the order in which they travel. */
  bytes?: Path[];
  /** Which of them are texts. */
  texts?: number[];
}

/** In characters. Longer ones would hold up both ends as a part of the message. */
const LONGEST_INLINE_TEXT = 256 * 1024;

/** Larger messages are refused on both ends. */
export const LARGEST_MESSAGE = 128 * 1024 * 1024;

export function packValue(value: unknown): { packed: PackedValue; bytes: Uint8Array[] } {
  const missing: Path[] = [];
  const bytes: Uint8Array[] = [];
  const places: Path[] = [];
  const texts: number[] = [];

  const isLongText = (current: unknown): current is string =>
    typeof current === 'string' && current.length > LONGEST_INLINE_TEXT && current.isWellFormed();

  /** Answers the same object when nothing in it needs care, so that the usual case copies nothing. */
  const pick = (current: unknown, path: Path): unknown => {
    if (isLongText(current)) {
      texts.push(bytes.length);
      bytes.push(new TextEncoder().encode(current));
      places.push([...path]);
      return null;
    }
    if (typeof current !== 'object' || current === null) return current;
    if (current instanceof Uint8Array || current instanceof ArrayBuffer) {
      bytes.push(current instanceof ArrayBuffer ? new Uint8Array(current) : current);
      places.push([...path]);
      return null;
    }
    let copy: Record<string | number, unknown> | null = null;
    const visit = (key: string | number, member: unknown) => {
      path.push(key);
      const picked = pick(member, path);
      path.pop();
      if (picked === member) return;
      copy ??= (Array.isArray(current) ? [...current] : { ...current }) as Record<string, unknown>;
      copy[key] = picked;
    };
    if (Array.isArray(current)) {
      for (let index = 0; index < current.length; index++) {
        if (current[index] === undefined) missing.push([...path, index]);
        else visit(index, current[index]);
      }
    } else {
      for (const key of Object.keys(current)) {
        visit(key, (current as Record<string, unknown>)[key]);
      }
    }
    return copy ?? current;
  };

  const picked = value === undefined ? null : pick(value, []);
  if (value === undefined) missing.push([]);
  return {
    packed: {
      value: picked,
      ...(missing.length > 0 && { missing }),
      ...(places.length > 0 && { bytes: places }),
      ...(texts.length > 0 && { texts }),
    },
    bytes,
  };
}

/** The reverse; throws when the parts don't fit together. */
export function unpackValue(packed: PackedValue, bytes: readonly Uint8Array[]): unknown {
  const root = { value: packed.value };
  for (const path of packed.missing ?? []) put(root, path, undefined);
  const places = packed.bytes ?? [];
  if (places.length !== bytes.length) throw new TypeError('Byte arrays are missing.');
  const texts = new Set(packed.texts);
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  places.forEach((path, index) => {
    put(root, path, texts.has(index) ? decoder.decode(bytes[index]) : bytes[index]);
  });
  return root.value;
}

/** What arrives on the other end. */
export function carryValue<Value>(value: Value): Value {
  const { packed, bytes } = packValue(value);
  return unpackValue(
    JSON.parse(JSON.stringify(packed)),
    bytes.map((each) => each.slice()),
  ) as Value;
}

function put(root: { value: unknown }, path: Path, value: unknown): void {
  let holder: unknown = root;
  let key: string | number = 'value';
  for (const next of path) {
    holder = member(holder, key);
    key = next;
  }
  member(holder, key);
  (holder as Record<string | number, unknown>)[key] = value;
}

/** Own members only: a path from outside must not reach a prototype. */
function member(holder: unknown, key: string | number): unknown {
  if (typeof holder !== 'object' || holder === null || !Object.hasOwn(holder, key)) {
    throw new TypeError('A value has no such place.');
  }
  return (holder as Record<string | number, unknown>)[key];
}

/// <reference lib="es2024.string" />
/**
 * Converts values for the transfer between the main process and a page. They are sent as JSON. Byte arrays
 * and long texts are sent separately as bytes, and `undefined` is restored. Both sides use this file.
 */

/** The keys and indexes that lead from a value to one of its parts. */
export type ValuePath = (string | number)[];

export interface JsonPart {
  value: unknown;
  /** The positions of `undefined` values, which JSON would turn into null. */
  missing?: ValuePath[];
  /**
   * Says where in the value each byte array or long text must be inserted. Their bytes are sent separately, in the same
   * order.
   */
  bytes?: ValuePath[];
  /** The indexes of the entries in `bytes` that must be decoded as texts. All others are byte arrays. */
  texts?: number[];
}

/** Texts with more characters are sent separately from the JSON, because parsing them would take too long. */
const LONGEST_INLINE_TEXT = 256 * 1024;

/** The maximum size of a message, in bytes. Both sides refuse larger ones. */
export const MAX_MESSAGE_BYTES = 128 * 1024 * 1024;

export function packValueIntoJsonAndBytes(value: unknown): {
  packed: JsonPart;
  bytes: Uint8Array[];
} {
  const missing: ValuePath[] = [];
  const bytes: Uint8Array[] = [];
  const bytePaths: ValuePath[] = [];
  const texts: number[] = [];

  const isLongText = (current: unknown): current is string =>
    typeof current === 'string' && current.length > LONGEST_INLINE_TEXT && current.isWellFormed();

  const extractBytes = (current: unknown, path: ValuePath): unknown => {
    if (isLongText(current)) {
      texts.push(bytes.length);
      bytes.push(new TextEncoder().encode(current));
      bytePaths.push([...path]);
      return null;
    }
    if (typeof current !== 'object' || current === null) return current;
    if (current instanceof Uint8Array || current instanceof ArrayBuffer) {
      bytes.push(current instanceof ArrayBuffer ? new Uint8Array(current) : current);
      bytePaths.push([...path]);
      return null;
    }
    let copy: Record<string | number, unknown> | null = null;
    const visit = (key: string | number, member: unknown) => {
      path.push(key);
      const extracted = extractBytes(member, path);
      path.pop();
      if (extracted === member) return;
      copy ??= (Array.isArray(current) ? [...current] : { ...current }) as Record<string, unknown>;
      copy[key] = extracted;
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

  const extracted = value === undefined ? null : extractBytes(value, []);
  if (value === undefined) missing.push([]);
  return {
    packed: {
      value: extracted,
      ...(missing.length > 0 && { missing }),
      ...(bytePaths.length > 0 && { bytes: bytePaths }),
      ...(texts.length > 0 && { texts }),
    },
    bytes,
  };
}

/** Restores a value from the result of `packValueIntoJsonAndBytes`. Throws a `TypeError` if the parts don't match. */
export function unpackValue(packed: JsonPart, bytes: readonly Uint8Array[]): unknown {
  const root = { value: packed.value };
  for (const path of packed.missing ?? []) setAtPath(root, path, undefined);
  const bytePaths = packed.bytes ?? [];
  if (bytePaths.length !== bytes.length)
    throw new TypeError(
      `A message between a page and the main process contains ${bytes.length} binary values instead of ${bytePaths.length}.`,
    );
  const texts = new Set(packed.texts);
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  bytePaths.forEach((path, index) => {
    setAtPath(root, path, texts.has(index) ? decoder.decode(bytes[index]) : bytes[index]);
  });
  return root.value;
}

/** Returns a copy of a value as the receiving process would get it. */
export function copyAsIfSentToProcess<Value>(value: Value): Value {
  const { packed, bytes } = packValueIntoJsonAndBytes(value);
  return unpackValue(
    JSON.parse(JSON.stringify(packed)),
    bytes.map((each) => each.slice()),
  ) as Value;
}

function setAtPath(root: { value: unknown }, path: ValuePath, value: unknown): void {
  let parent: unknown = root;
  let key: string | number = 'value';
  for (const next of path) {
    parent = getOwnMember(parent, key);
    key = next;
  }
  getOwnMember(parent, key);
  (parent as Record<string | number, unknown>)[key] = value;
}

/**
 * Returns a member of an object or array. Inherited members are refused, so that a path sent by a page can't
 * change a prototype.
 */
function getOwnMember(parent: unknown, key: string | number): unknown {
  if (typeof parent !== 'object' || parent === null || !Object.hasOwn(parent, key)) {
    throw new TypeError(
      `Could not read a message between a page and the main process, because it has no property "${key}".`,
    );
  }
  return (parent as Record<string | number, unknown>)[key];
}

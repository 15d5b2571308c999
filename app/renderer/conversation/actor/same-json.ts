import { isRecord } from '../../../../base/common/is-record';

const presentKeys = (value: Record<string, unknown>) =>
  Object.keys(value).filter((key) => value[key] !== undefined && value[key] !== null);

/**
 * Whether two JSON values are equal. A key with the value `null` is equal to a missing key, because some transports
 * drop such keys.
 */
export function isSameJson(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((part, index) => isSameJson(part, b[index]));
  }
  if (isRecord(a) && isRecord(b)) {
    const keys = presentKeys(a);
    return (
      keys.length === presentKeys(b).length &&
      keys.every((key) => Object.hasOwn(b, key) && isSameJson(a[key], b[key]))
    );
  }
  return (a ?? null) === (b ?? null);
}

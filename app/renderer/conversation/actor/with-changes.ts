/** Returns a copy with the changes, or the same object if all values are equal already. */
export function withChanges<T extends object>(value: T, changes: Partial<T>): T {
  const keys = Object.keys(changes) as (keyof T)[];
  return keys.every((key) => Object.is(value[key], changes[key]))
    ? value
    : { ...value, ...changes };
}
